// Knows which files an agent has written. What else changes in the folder during its turn is the user's.

import { lstatSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fieldsOf, listOf, textOf } from '../../../common/json'
import { type TurnEvent, withinCheckout } from '../../agents'
import { isNamedIn, keepReport, lookerAtUnnamed, type Suspect } from '../../git'
import { isLookingTool, onlyLooks } from './more-than-look'

/** Tools that write the one file that they name. */
const WRITING_TOOLS = /^(?:Write|Edit|NotebookEdit)$/

/** Some disks keep the times of files in steps of two seconds, and events come a little late. */
const TOLERANCE_MS = 2000

/** Files have finer times than events: what a command writes in its last moment seems to be later than its end. */
const EDGE_MS = 50

/** A command that goes on behind the agent's back: "npm run dev &" */
const IN_BACKGROUND = /(?<![&>])&(?![&>\d])/

/** The time in which a tool has run that may write any file, as a command. */
interface Span {
  toolUse: string | null
  from: number
  to: number
  /** What the tool was given: the command, with the names that stand in it. */
  input: string
}

export function agentsFiles(checkout: string) {
  const startedAt = Date.now()
  const namedFiles = new Set<string>()
  const spans: Span[] = []
  const fileAt = (path: string) => lstatSync(join(checkout, path), { throwIfNoEntry: false })
  return {
    feed(event: TurnEvent): void {
      const from = Date.now() - TOLERANCE_MS
      const to = Number.POSITIVE_INFINITY
      if (listOf(event.tasks).length) spans.push({ toolUse: null, from, to, input: '' })
      for (const item of listOf(fieldsOf(event.message).content).map(fieldsOf)) {
        if (item.type === 'tool_result') {
          const span = spans.find(({ toolUse }) => toolUse !== null && toolUse === item.tool_use_id)
          if (span) span.to = Math.min(span.to, Date.now() + EDGE_MS)
        }
        const tool = textOf(item.name) ?? ''
        // An agent within the agent, which “Task” begins, may use any tool.
        if (item.type !== 'tool_use' || (isLookingTool(tool) && tool !== 'Task')) continue
        const { file_path: file, notebook_path: notebook, command, run_in_background } = fieldsOf(item.input)
        const path = WRITING_TOOLS.test(tool) ? (textOf(file) ?? textOf(notebook)) : null
        const namedFile = path && withinCheckout(path, checkout)
        if (namedFile) {
          keepReport(checkout, namedFile)
          namedFiles.add(namedFile)
          continue
        }
        const commandText = textOf(command) ?? ''
        if (onlyLooks(commandText)) continue
        const input = (JSON.stringify(item.input) ?? '').replaceAll('\\n', ' ')
        keepReport(checkout, input)
        const goesOn = run_in_background === true || IN_BACKGROUND.test(commandText)
        spans.push({ toolUse: goesOn ? null : textOf(item.id), from, to, input })
      }
    },

    /**
     * To be called once the turn is over, with all files that have changed. Gives a function that tells who may have written one of
     * them. Without `knowsTimes`, the agent tells of each command only when that has ended: any of them may have run at any time.
     */
    suspects(changed: readonly string[], { knowsTimes = true } = {}): (path: string) => Suspect {
      const lookAt = lookerAtUnnamed(checkout, changed)
      const movedNames = new Set([...namedFiles].filter(path => !fileAt(path)).map(path => basename(path)))
      return path => {
        if (namedFiles.has(path) || movedNames.has(basename(path))) return 'agent'
        if (!spans.length) return 'user'
        const file = fileAt(path)
        const times = file ? [file.mtimeMs, file.ctimeMs] : []
        // Files keep their times when their folder is moved, and of deleted ones nobody knows the time.
        if (Math.max(...times) < startedAt) {
          const isNamed = spans.some(({ input }) => path.split('/').some(name => isNamedIn(input, name)))
          if (!file && !isNamed) return 'unnamed'
          return lookAt(path, isNamed)
        }
        const isInTime = ({ from, to }: Span) => times.some(time => from <= time && time <= to)
        const inTime = knowsTimes ? spans.filter(isInTime) : spans
        if (!inTime.length) return 'user'
        return lookAt(
          path,
          inTime.some(({ input }) => isNamedIn(input, path)),
        )
      }
    },
  }
}
