// Keeps what a stage's screen shows of a turn while it runs: the last lines of a small terminal, the agent's steps, and the files
// that it reads and writes.

import type { StepChip, TrackerLine } from '../../../common/agent-lines'
import { type Fields, fieldsOf, listOf, numberOf, textOf } from '../../../common/json'
import { shortened } from '../../core/process'
import { withinCheckout } from '../program/turn-text'
import type { TurnEvent } from '../turn'
import { outcomeLine } from './outcome'
import { createdId, isTaskTool, newStep, stepsOfTodos, type TurnStep, updateStep } from './steps'

const LINES_KEPT = 400
const LONGEST_LINE = 160
/** In characters, of a step's name. */
const LONGEST_CHIP = 48
/** How many lines the terminal shows of one text or change. Of files that were read together, it names as many. */
const LINES_SHOWN = 3

/** Lines with which the agent instructs this application. The screen shows what came of them, so the terminal leaves them out. */
const INSTRUCTION_TO_PLOVIN = /^(?:COMMIT|BLOCKED|QUESTION):/i
/** A block of data for this application, also when its end is missing. */
const DATA_BLOCK = /^```(?:json|plovin)[\s\S]*?(?:^```$|(?![\s\S]))/gm

/** Each turn has a tracker of its own, which has to be fed every event. */
export class TurnTracker {
  readonly lines: TrackerLine[]
  /** The files that were written in this turn, as paths within the checkout. */
  readonly files = new Set<string>()
  /** The files that were read in this turn, as paths within the checkout. */
  readonly filesRead = new Set<string>()
  /** The tokens that were used since somebody has last set this field to zero. */
  tokens = 0
  model: string | null = null
  steps: TurnStep[] = []
  /** Whether `steps` has changed since whoever shows the steps has last set this to false. */
  stepsChanged = false

  private readonly cwd: string
  private readonly tokensByMessage = new Map<string, number>()
  /** The names of the tools whose calls have no result yet, by the id of the call. */
  private readonly runningTools = new Map<string, string>()
  /** Steps that wait for the id that the agent's tool will give them, by the id of the call. */
  private readonly createdSteps = new Map<string, TurnStep>()
  /** The last line, when it names files that were read: the next one goes into the same line. */
  private reads: { line: TrackerLine; paths: string[] } | null = null
  private unsent: TrackerLine[] = []

  /** `earlier` is the terminal of a conversation that this turn goes on with. */
  constructor(cwd: string, earlier: readonly TrackerLine[] = []) {
    this.cwd = cwd
    this.lines = earlier.slice(-LINES_KEPT)
  }

  /** True when something on the screen has changed. */
  feed(event: TurnEvent): boolean {
    const message = fieldsOf(event.message)
    switch (event.type) {
      case 'system':
        if (event.subtype === 'init') this.model = textOf(event.model) ?? this.model
        return false
      case 'assistant':
        this.countTokens(message)
        if (!event.parent_tool_use_id) {
          for (const item of listOf(message.content)) this.show(fieldsOf(item))
        }
        return true
      case 'user':
        return !event.parent_tool_use_id && this.showResults(event, listOf(message.content).map(fieldsOf))
      case 'result':
        this.tokens = Math.max(this.tokens, tokensIn(event.usage))
        return true
      default:
        return false
    }
  }

  /** Adds a line that the application itself says. */
  info(text: string): void {
    this.push('info', text)
  }

  /** The lines that are new since the last call. */
  drain(): TrackerLine[] {
    const lines = this.unsent
    this.unsent = []
    return lines
  }

  claudeSteps(): StepChip[] {
    return this.steps.map(({ id, label, status }, at) => ({
      key: `c${id ?? at + 1}`,
      label: shortened(label, LONGEST_CHIP),
      status,
    }))
  }

  completeSteps(): void {
    for (const step of this.steps) step.status = 'done'
  }

  private push(kind: TrackerLine['kind'], text: string): TrackerLine {
    const line = { kind, text: shortened(text, LONGEST_LINE) }
    this.reads = null
    this.lines.push(line)
    this.unsent.push(line)
    if (this.lines.length > LINES_KEPT) this.lines.shift()
    return line
  }

  /** A message comes in several events, each with the message's count so far, so only the difference is added. */
  private countTokens({ id, usage }: Fields): void {
    if (typeof id !== 'string') return
    const tokens = tokensIn(usage)
    const countedTokens = this.tokensByMessage.get(id) ?? 0
    if (tokens <= countedTokens) return
    this.tokens += tokens - countedTokens
    this.tokensByMessage.set(id, tokens)
  }

  private show(item: Fields): void {
    const text = item.type === 'text' ? textOf(item.text) : null
    if (text) {
      const lines = linesOf(
        text.replace(DATA_BLOCK, ''),
        LINES_SHOWN,
        line => !INSTRUCTION_TO_PLOVIN.test(line),
      )
      for (const line of lines) this.push('text', line)
    }
    if (item.type !== 'tool_use') return
    const name = textOf(item.name) ?? 'Tool'
    const id = textOf(item.id) ?? ''
    const input = fieldsOf(item.input)
    this.runningTools.set(id, name)
    if (isTaskTool(name)) this.taskTool(name, id, input)
    else this.toolLine(name, input)
  }

  /** Shows the call of a tool in the terminal. */
  private toolLine(name: string, input: Fields): void {
    const path = this.within(input.file_path) || this.within(input.notebook_path)
    if (name === 'Read') {
      if (path) this.filesRead.add(path)
      this.showRead(path)
    } else if (name === 'Write' || name === 'Edit' || name === 'NotebookEdit') {
      if (path) this.files.add(path)
      this.push('tool', `● ${name === 'Write' ? 'Write' : 'Edit'} ${path}`)
      const body = textOf(name === 'Write' ? input.content : (input.new_string ?? input.new_source)) ?? ''
      for (const line of linesOf(body, LINES_SHOWN)) this.push('add', `  + ${line}`)
    } else if (name === 'Bash') {
      this.push('tool', `● Bash: ${linesOf(textOf(input.command) ?? '', 1)[0] ?? ''}`)
    } else if (name === 'WebFetch') {
      this.push('tool', `● Fetch ${textOf(input.url) ?? ''}`)
    } else if (name === 'WebSearch') {
      this.push('tool', `● Search “${textOf(input.query) ?? ''}”`)
    } else {
      this.push('tool', `● ${name}`)
    }
  }

  /** Files that are read one after the other share a line. A line that was sent to the screen already can't change any more. */
  private showRead(path: string): void {
    const { reads } = this
    if (!reads || this.lines.at(-1) !== reads.line || this.unsent.at(-1) !== reads.line) {
      this.reads = { line: this.push('tool', `● Read ${path}`), paths: [path] }
      return
    }
    reads.paths.push(path)
    const { length } = reads.paths
    const shownPaths = reads.paths.slice(0, LINES_SHOWN).join(', ') + (length > LINES_SHOWN ? '…' : '')
    reads.line.text = shortened(`● Read ${shownPaths} (${length} files)`, LONGEST_LINE)
  }

  /** The agent's list of its own steps. The screen shows it apart from the terminal. */
  private taskTool(name: string, id: string, input: Fields): void {
    if (name === 'TodoWrite') this.steps = stepsOfTodos(input.todos)
    if (name === 'TaskCreate') {
      const step = newStep(input)
      this.steps.push(step)
      this.createdSteps.set(id, step)
    }
    if (name === 'TaskUpdate' && !updateStep(this.steps, input)) return
    this.stepsChanged = true
  }

  private showResults(event: TurnEvent, items: readonly Fields[]): boolean {
    let hasNewLine = false
    for (const { type, tool_use_id, content, is_error } of items) {
      const id = textOf(tool_use_id) ?? ''
      const name = type === 'tool_result' ? this.runningTools.get(id) : undefined
      if (!name) continue
      this.runningTools.delete(id)
      const line = this.resultLine(name, id, event.tool_use_result, {
        text: resultText(content),
        failed: is_error === true,
      })
      if (line) this.push(line.kind, line.text)
      hasNewLine ||= line !== null
    }
    return hasNewLine
  }

  private resultLine(
    name: string,
    id: string,
    answer: unknown,
    { text, failed }: { text: string; failed: boolean },
  ): TrackerLine | null {
    if (isTaskTool(name)) {
      const step = this.createdSteps.get(id)
      if (step) step.id = createdId(answer, text)
      this.createdSteps.delete(id)
      return null
    }
    if (name === 'Bash') {
      const { stdout, stderr } = fieldsOf(answer)
      const output = typeof stdout === 'string' ? `${stdout}\n${textOf(stderr) ?? ''}` : text
      const outcome = outcomeLine(output)
      return outcome ? { kind: failed ? 'err' : 'ok', text: `  ${failed ? '✗' : '✓'} ${outcome}` } : null
    }
    return failed ? { kind: 'err', text: `  ✗ ${linesOf(text, 1)[0] ?? 'failed'}` } : null
  }

  private within(path: unknown): string {
    return withinCheckout(textOf(path) ?? '', this.cwd)
  }
}

/** The first `count` lines that aren't blank and that `isWanted` accepts. */
function linesOf(text: string, count: number, isWanted: (line: string) => boolean = () => true): string[] {
  const lines: string[] = []
  for (const [found] of text.matchAll(/\S[^\r\n]*/g)) {
    const line = found.trimEnd()
    if (isWanted(line) && lines.push(line) === count) break
  }
  return lines
}

const resultText = (content: unknown): string =>
  textOf(content) ??
  listOf(content)
    .map(item => textOf(fieldsOf(item).text))
    .filter(text => text !== null)
    .join('\n')

function tokensIn(usage: unknown): number {
  const { input_tokens, cache_creation_input_tokens, output_tokens } = fieldsOf(usage)
  return numberOf(input_tokens) + numberOf(cache_creation_input_tokens) + numberOf(output_tokens)
}
