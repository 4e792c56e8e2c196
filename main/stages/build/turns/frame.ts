// One turn of an agent as stage 06 shows it: its terminal, what it is doing, what it costs. What the agent is asked, and
// what the end of its turn means, is for each kind of turn to say.

import type { TrackerLine } from '../../../../common/agent-lines'
import { pipelineBrief, type TurnPurpose, TurnTracker, withPipeline } from '../../../agents'
import type { Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { type Answer, askAgent, type Conversation } from '../../common/turn'
import { isLost, isStopped } from '../../common/work'
import { type AskOf, type RunTurn, runToTheEnd } from '../agent/ending'
import type { Stage06Memory } from '../phases/memory'
import type { Focus } from '../phases/records'
import { store } from '../phases/store'
import { noteGitError } from '../pull-request/open'
import { describeOutside, writtenOutside } from './outside'

const WRITTEN_MS = 2500

interface Scene {
  /** Under which the terminal stands in the run's log. */
  key: string
  focus: Focus | null
  /** The terminal of the conversation that goes on. */
  earlier?: readonly TrackerLine[]
  /** What else is told every now and then. */
  tell?(tracker: TurnTracker): void
}

/** Shows a terminal while the work goes on, and keeps it in the run's log. */
export async function withTerminal<T>(
  record: Stage06Memory,
  { run, signal }: Drive,
  tree: Tree,
  { key, focus, earlier, tell }: Scene,
  work: (tracker: TurnTracker) => Promise<T>,
): Promise<T> {
  const tracker = new TurnTracker(tree.path, earlier)
  record.tracker = tracker
  record.focus = focus
  record.focusLines = []
  const write = () => {
    if (isLost(signal)) return
    store.log(record, run, line.terminal(key, tracker.drain()))
    tell?.(tracker)
  }
  const timer = setInterval(write, WRITTEN_MS).unref()
  const started = Date.now()
  try {
    const done = await work(tracker)
    const outside = describeOutside(await writtenOutside(tree, tracker, started))
    if (outside) tracker.info(`! ${outside}`)
    return done
  } finally {
    clearInterval(timer)
    write()
    record.tracker = null
    record.focusLines = tracker.lines
  }
}

interface TurnDisplay {
  /** Before everything that the agent does: "VASK-7" */
  label?: string
  /** The agent has changed its list of steps. */
  onSteps?(): void
  conversation?: Conversation | null
  /** What the brief on the pipeline is for. Without it, the same as the integrations. */
  brief?: Exclude<TurnPurpose, 'spec'>
}

/** One turn. It tries once, and a turn that fails is a result. */
export async function askInTerminal(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  tracker: TurnTracker,
  askOf: AskOf,
  { label, onSteps, conversation = null, brief }: TurnDisplay = {},
): Promise<Answer> {
  const lastTool = () => tracker.lines.findLast(({ kind }) => kind === 'tool')
  let doing = lastTool()
  const answer = await askAgent(
    record,
    drive,
    tree,
    async agent => {
      const ask = await askOf(agent)
      const purpose = brief ?? (ask.integrations === 'spec' ? 'plan' : ask.integrations)
      const facts = purpose && (await pipelineBrief(record.project, tree.path, purpose, drive.env))
      return {
        ...ask,
        appendSystemPrompt: withPipeline(ask.appendSystemPrompt ?? '', facts),
        onEvent(event) {
          ask.onEvent?.(event)
          if (!tracker.feed(event)) return
          if (tracker.stepsChanged) onSteps?.()
          tracker.stepsChanged = false
          store.emit(record)
          const tool = lastTool()
          if (!tool || tool === doing) return
          doing = tool
          drive.say([label, tool.text.replace(/^● /, '')].filter(Boolean).join(' · '))
        },
      }
    },
    conversation,
  )
  isStopped(drive)
  record.model = answer.model ?? tracker.model ?? record.model
  // The user may as well have changed the folder.
  if (answer.stashed) noteStash(record, 'what changed in the folder while the agent worked', answer.stashed)
  return answer
}

/** The same for work that is to be finished. */
export const askToTheEnd = (
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  tracker: TurnTracker,
  askOf: AskOf,
  shown: TurnDisplay = {},
): Promise<Answer> => runToTheEnd(drive, inTerminal(record, drive, tree, tracker, shown), askOf)

export const inTerminal =
  (record: Stage06Memory, drive: Drive, tree: Tree, tracker: TurnTracker, shown: TurnDisplay = {}): RunTurn =>
  (askOf, conversation) => {
    if (conversation) tracker.info('● It didn’t say how its work has ended: asking for that')
    return askInTerminal(record, drive, tree, tracker, askOf, {
      ...shown,
      ...(conversation && { conversation }),
    })
  }

/** Where the user looks, whichever task is on show. */
export function noteStash(record: Stage06Memory, what: string, name: string): void {
  noteGitError(record, `Kept in git stash: ${what} (“${name}”).`, 'stash')
  record.tracker?.info(`  · ${what} is in git stash: ${name}`)
}
