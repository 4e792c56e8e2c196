// Knows which files an agent may have written. What else changes in the folder during its turn is the user's.

import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf, listOf, textOf } from '../../../common/json'
import { type TurnEvent, withinCheckout } from '../../agents'
import { isLookingTool } from './more-than-look'

/** Tools that write the one file that they name. */
const WRITING_TOOLS = /^(?:Write|Edit|NotebookEdit)$/

/** Some disks keep the times of files in steps of two seconds, and events come a little late. */
const TOLERANCE_MS = 2000

/** A command that goes on behind the agent's back: "npm run dev &" */
const IN_BACKGROUND = /(?<![&>])&(?![&>\d])/

/** The time in which a tool has run that may write any file, as a command. */
interface Span {
  toolUse: string | null
  from: number
  to: number
}

export function agentsFiles(checkout: string) {
  const startedAt = Date.now()
  const namedFiles = new Set<string>()
  const spans: Span[] = []
  const fileAt = (path: string) => lstatSync(join(checkout, path), { throwIfNoEntry: false })
  return {
    feed(event: TurnEvent): void {
      const from = Date.now() - TOLERANCE_MS
      if (listOf(event.tasks).length) spans.push({ toolUse: null, from, to: Number.POSITIVE_INFINITY })
      for (const item of listOf(fieldsOf(event.message).content).map(fieldsOf)) {
        if (item.type === 'tool_result') {
          const span = spans.find(({ toolUse }) => toolUse !== null && toolUse === item.tool_use_id)
          if (span) span.to = Math.min(span.to, Date.now())
        }
        const tool = textOf(item.name) ?? ''
        // An agent within the agent, which “Task” begins, may use any tool.
        if (item.type !== 'tool_use' || (isLookingTool(tool) && tool !== 'Task')) continue
        const { file_path: file, notebook_path: notebook, command, run_in_background } = fieldsOf(item.input)
        const path = WRITING_TOOLS.test(tool) ? (textOf(file) ?? textOf(notebook)) : null
        if (path) {
          namedFiles.add(withinCheckout(path, checkout))
          continue
        }
        const goesOn = run_in_background === true || IN_BACKGROUND.test(textOf(command) ?? '')
        spans.push({ toolUse: goesOn ? null : textOf(item.id), from, to: Number.POSITIVE_INFINITY })
      }
    },
    mayHaveWritten(path: string): boolean {
      if (namedFiles.has(path)) return true
      if (!spans.length) return false
      const file = fileAt(path)
      if (!file) return true
      // Files keep their times when their folder is moved.
      const times = [file.mtimeMs, file.ctimeMs]
      if (Math.max(...times) < startedAt || [...namedFiles].some(named => !fileAt(named))) return true
      return spans.some(({ from, to }) => times.some(time => from <= time && time <= to))
    },
  }
}
