// Knows which files an agent has written. What else changes in the folder during its turn is the user's.

import { lstatSync } from 'node:fs'
import { basename, join, resolve, sep } from 'node:path'
import { fieldsOf, listOf, textOf } from '../../../common/json'
import { type TurnEvent, withinCheckout } from '../../agents'
import { clockAhead, isNamedIn, keepReport, lookerAtUnnamed, type Suspect } from '../../git'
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
  /** By path: until when the agent has written the file. In milliseconds; infinite while it still does. */
  const namedFiles = new Map<string, number>()
  /** The files that running tools write, by the tool's id. */
  const beingWritten = new Map<string, string>()
  /** Tools have written these right now. A hook of the agent may still format them, and its next event comes after that. */
  const justWritten = new Set<string>()
  const spans: Span[] = []
  const fileAt = (path: string) => lstatSync(join(checkout, path), { throwIfNoEntry: false })
  /** Tells files apart however their paths are written. Null: there is no such file, or the disk gives files no numbers. */
  const numberOf = (path: string) => {
    const file = lstatSync(resolve(checkout, path), { throwIfNoEntry: false, bigint: true })
    return file?.ino ? `${file.dev}:${file.ino}` : null
  }
  return {
    feed(event: TurnEvent): void {
      const from = Date.now() - TOLERANCE_MS
      const to = Number.POSITIVE_INFINITY
      for (const path of justWritten) namedFiles.set(path, Date.now())
      justWritten.clear()
      if (listOf(event.tasks).length) spans.push({ toolUse: null, from, to, input: '' })
      for (const item of listOf(fieldsOf(event.message).content).map(fieldsOf)) {
        if (item.type === 'tool_result') {
          const span = spans.find(({ toolUse }) => toolUse !== null && toolUse === item.tool_use_id)
          if (span) span.to = Math.min(span.to, Date.now() + EDGE_MS)
          const written = beingWritten.get(textOf(item.tool_use_id) ?? '')
          if (written) justWritten.add(written)
        }
        const tool = textOf(item.name) ?? ''
        // An agent within the agent, which “Task” begins, may use any tool.
        if (item.type !== 'tool_use' || (isLookingTool(tool) && tool !== 'Task')) continue
        const { file_path: file, notebook_path: notebook, command, run_in_background } = fieldsOf(item.input)
        const path = WRITING_TOOLS.test(tool) ? (textOf(file) ?? textOf(notebook)) : null
        const namedFile = path && withinCheckout(path, checkout).split(sep).join('/')
        if (namedFile) {
          keepReport(checkout, namedFile)
          namedFiles.set(namedFile, Number.POSITIVE_INFINITY)
          beingWritten.set(textOf(item.id) ?? '', namedFile)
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
      const ahead = clockAhead(checkout)
      // An agent may write "Src/App.ts" where git has "src/app.ts", and most disks of Macs and Windows take that for the same.
      const endsByNumber = new Map([...namedFiles].map(([path, end]) => [numberOf(path), end]))
      endsByNumber.delete(null)
      const movedNames = new Set(
        [...namedFiles.keys()].filter(path => !fileAt(path)).map(path => basename(path)),
      )
      const isInSpan = (time: number) => spans.some(({ from, to }) => from <= time && time <= to)
      return path => {
        const file = fileAt(path)
        const writtenUntil = namedFiles.get(path) ?? endsByNumber.get(numberOf(path))
        if (writtenUntil !== undefined) {
          // Somebody has gone on with the agent's file.
          const isChangedSince = knowsTimes && file && file.mtimeMs - ahead > writtenUntil + TOLERANCE_MS
          if (!isChangedSince || isInSpan(file.mtimeMs - ahead)) return 'agent'
          const suspect = lookAt(path, false)
          return suspect === 'unsure' ? 'both' : suspect
        }
        if (movedNames.has(basename(path))) return 'agent'
        if (!spans.length) return 'user'
        const times = file ? [file.mtimeMs - ahead, file.ctimeMs - ahead] : []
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
