// Knows which files an agent has written. What else changes in the folder during its turn is the user's.

import { lstatSync } from 'node:fs'
import { basename, join, resolve, sep } from 'node:path'
import { type Fields, fieldsOf, listOf, textOf } from '../../../common/json'
import { type TurnEvent, withinCheckout } from '../../agents'
import { clockAhead, isNamedIn, keepReport, type Suspect, suspectFinder } from '../../git'
import { isLookingTool, onlyLooks } from './more-than-look'

/** Tools that write the one file that they name. */
const WRITING_TOOLS = /^(?:Write|Edit|NotebookEdit)$/

/** Some disks keep the times of files in steps of two seconds, and events come a little late. */
const TOLERANCE_MS = 2000

/** Files have finer times than events: what a command writes in its last moment seems to be later than its end. */
const EDGE_MS = 50

/** A command that goes on behind the agent's back: "npm run dev &" */
const IN_BACKGROUND = /(?<![&>])&(?![&>\d])/

/** The time in which a tool has run that may write any file, as a command. From and to are in milliseconds. */
interface Span {
  /** The tool's id, by which its end is found. Null: nobody tells when it ends. */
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

  const beginSpan = (toolUse: string | null, input: string) =>
    spans.push({ toolUse, from: Date.now() - TOLERANCE_MS, to: Number.POSITIVE_INFINITY, input })

  /** `use` is what the agent says of the tool that it begins to use. */
  function noteBeginning(use: Fields): void {
    const tool = textOf(use.name) ?? ''
    // An agent within the agent, which “Task” begins, may use any tool.
    if (isLookingTool(tool) && tool !== 'Task') return

    const { file_path: file, notebook_path: notebook, command, run_in_background } = fieldsOf(use.input)
    const path = WRITING_TOOLS.test(tool) ? (textOf(file) ?? textOf(notebook)) : null
    const namedFile = path && withinCheckout(path, checkout).split(sep).join('/')
    if (namedFile) {
      keepReport(checkout, namedFile)
      namedFiles.set(namedFile, Number.POSITIVE_INFINITY)
      beingWritten.set(textOf(use.id) ?? '', namedFile)
      return
    }

    const commandText = textOf(command) ?? ''
    if (onlyLooks(commandText)) return
    const input = (JSON.stringify(use.input) ?? '').replaceAll('\\n', ' ')
    keepReport(checkout, input)
    const goesOn = run_in_background === true || IN_BACKGROUND.test(commandText)
    beginSpan(goesOn ? null : textOf(use.id), input)
  }

  function noteEnd(toolUse: string): void {
    const span = spans.find(other => other.toolUse === toolUse)
    if (span) span.to = Math.min(span.to, Date.now() + EDGE_MS)
    const written = beingWritten.get(toolUse)
    if (written) justWritten.add(written)
  }

  return {
    /** Takes what the agent tells while it works. */
    feed(event: TurnEvent): void {
      for (const path of justWritten) namedFiles.set(path, Date.now())
      justWritten.clear()
      if (listOf(event.tasks).length) beginSpan(null, '')
      for (const item of listOf(fieldsOf(event.message).content).map(fieldsOf)) {
        if (item.type === 'tool_result') noteEnd(textOf(item.tool_use_id) ?? '')
        if (item.type === 'tool_use') noteBeginning(item)
      }
    },

    /**
     * To be called once the turn is over, with all files that have changed. Gives a function that tells who may have
     * written one of them. Without `knowsTimes`, the agent tells of each command only when that has ended: any of them
     * may have run at any time.
     */
    suspects(changed: readonly string[], { knowsTimes = true } = {}): (path: string) => Suspect {
      const suspectOf = suspectFinder(checkout, changed)
      const ahead = clockAhead(checkout)
      const fileAt = (path: string) => lstatSync(join(checkout, path), { throwIfNoEntry: false })
      // On most disks of Macs and Windows, "Src/App.ts" and "src/app.ts" are the same file. An agent may write one where
      // git has the other.
      const endsById = new Map([...namedFiles].map(([path, end]) => [idOnDisk(checkout, path), end]))
      endsById.delete(null)
      const goneFiles = [...namedFiles.keys()].filter(path => !fileAt(path))
      const movedNames = new Set(goneFiles.map(path => basename(path)))

      /** For a file that the agent has named. `writtenUntil` is when it was done with it. */
      const suspectOfNamed = (path: string, writtenUntil: number): Suspect => {
        const file = fileAt(path)
        if (!knowsTimes || !file) return 'agent'
        const changedAt = file.mtimeMs - ahead
        const hasSomebodyGoneOn = changedAt > writtenUntil + TOLERANCE_MS
        const hasToolRun = spans.some(({ from, to }) => from <= changedAt && changedAt <= to)
        if (!hasSomebodyGoneOn || hasToolRun) return 'agent'
        const suspect = suspectOf(path, false)
        return suspect === 'unsure' ? 'both' : suspect
      }

      return path => {
        const writtenUntil = namedFiles.get(path) ?? endsById.get(idOnDisk(checkout, path))
        if (writtenUntil !== undefined) return suspectOfNamed(path, writtenUntil)
        if (movedNames.has(basename(path))) return 'agent'
        if (!spans.length) return 'user'

        const file = fileAt(path)
        const times = file ? [file.mtimeMs - ahead, file.ctimeMs - ahead] : []
        // Files keep their times when their folder is moved, and of deleted ones nobody knows the time.
        if (Math.max(...times) < startedAt) {
          const isNamed = spans.some(({ input }) => path.split('/').some(name => isNamedIn(input, name)))
          return file || isNamed ? suspectOf(path, isNamed) : 'unnamed'
        }

        const isInTime = ({ from, to }: Span) => times.some(time => from <= time && time <= to)
        const spansThen = knowsTimes ? spans.filter(isInTime) : spans
        if (!spansThen.length) return 'user'
        const isNamed = spansThen.some(({ input }) => isNamedIn(input, path))
        return suspectOf(path, isNamed)
      }
    },
  }
}

/** Tells files apart however their paths are written. Null: there is no such file, or the disk gives files no ids. */
function idOnDisk(checkout: string, path: string): string | null {
  const file = lstatSync(resolve(checkout, path), { throwIfNoEntry: false, bigint: true })
  return file?.ino ? `${file.dev}:${file.ino}` : null
}
