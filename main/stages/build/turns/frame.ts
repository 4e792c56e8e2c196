// Runs an agent's turn as stage 06 shows it: with its terminal, and with what it is doing. What the agent is asked, and what
// the end of its turn means, stands in the files of the several kinds of turns.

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

/** How often the terminal's new lines are written into the run's log. */
const WRITE_EVERY_MS = 2500

/** Where a turn shows. */
interface Scene {
  /** The key of its terminal in the run's log. */
  key: string
  /** The task or fix that the screen shows meanwhile. Null for the fixes of findings. */
  focus: Focus | null
  /** The lines of earlier turns, when the conversation goes on. */
  earlier?: readonly TrackerLine[]
  /** Is called whenever the terminal is written into the log. */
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
  const timer = setInterval(write, WRITE_EVERY_MS).unref()
  const startedAt = Date.now()

  try {
    const result = await work(tracker)
    const outsideNote = describeOutside(await writtenOutside(tree, tracker, startedAt))
    if (outsideNote) tracker.info(`! ${outsideNote}`)
    return result
  } finally {
    clearInterval(timer)
    write()
    record.tracker = null
    record.focusLines = tracker.lines
  }
}

interface TurnDisplay {
  /** Stands before all that the screen shows of the agent's work: "VASK-7" */
  label?: string
  /** Is called when the agent has changed its list of steps. */
  onSteps?(): void
  /** The session that the turn goes on with. */
  conversation?: Conversation | null
  /**
   * What the agent is about to do: by that it is told how the pipeline will test and deploy its work. When missing, it is told for the
   * kind of turn that its integrations are chosen for.
   */
  brief?: Exclude<TurnPurpose, 'spec'>
}

/** Runs one turn and shows what the agent does. A turn that fails is a result, and isn't tried again. */
export async function askInTerminal(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  tracker: TurnTracker,
  askOf: AskOf,
  { label, onSteps, conversation = null, brief }: TurnDisplay = {},
): Promise<Answer> {
  const lastToolLine = () => tracker.lines.findLast(({ kind }) => kind === 'tool')
  let shownLine = lastToolLine()
  const answer = await askAgent(
    record,
    drive,
    tree,
    async agent => {
      const ask = await askOf(agent)
      // That text has no part for turns that write documents. They get the one for plans.
      const purpose = brief ?? (ask.integrations === 'spec' ? 'plan' : ask.integrations)
      const briefText = purpose && (await pipelineBrief(record.project, tree.path, purpose, drive.env))
      return {
        ...ask,
        appendSystemPrompt: withPipeline(ask.appendSystemPrompt ?? '', briefText),
        onEvent(event) {
          ask.onEvent?.(event)
          if (!tracker.feed(event)) return
          if (tracker.stepsChanged) onSteps?.()
          tracker.stepsChanged = false
          store.emit(record)
          const toolLine = lastToolLine()
          if (!toolLine || toolLine === shownLine) return
          shownLine = toolLine
          drive.say([label, toolLine.text.replace(/^● /, '')].filter(Boolean).join(' · '))
        },
      }
    },
    conversation,
  )

  // Throws when another computer has taken over the run: nothing more may be written then.
  isStopped(drive)
  record.model = answer.model ?? tracker.model ?? record.model
  // These changes may be the user's, so it isn't said that the agent has made them.
  if (answer.stashed) noteStash(record, 'what changed in the folder while the agent worked', answer.stashed)
  return answer
}

/** Runs a turn whose work is to be finished: an agent that doesn't say how it has ended is asked for that. */
export const askToTheEnd = (
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  tracker: TurnTracker,
  askOf: AskOf,
  display: TurnDisplay = {},
): Promise<Answer> => runToTheEnd(drive, inTerminal(record, drive, tree, tracker, display), askOf)

/** A function that runs turns in this terminal, for callers that decide themselves how many they need. */
export const inTerminal =
  (
    record: Stage06Memory,
    drive: Drive,
    tree: Tree,
    tracker: TurnTracker,
    display: TurnDisplay = {},
  ): RunTurn =>
  (askOf, conversation) => {
    if (conversation) tracker.info('● It didn’t say how its work has ended: asking for that')
    return askInTerminal(record, drive, tree, tracker, askOf, {
      ...display,
      ...(conversation && { conversation }),
    })
  }

/** Tells the user that something was put into git's stash, above the tasks as well as in the terminal. */
export function noteStash(record: Stage06Memory, what: string, name: string): void {
  noteGitError(record, `Kept in git stash: ${what} (“${name}”).`, 'stash')
  record.tracker?.info(`  · ${what} is in git stash: ${name}`)
}
