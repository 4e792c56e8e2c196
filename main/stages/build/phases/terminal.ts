// Reads the terminals of the agents' turns out of the runs' logs. Each terminal has a key of its own there, so that one can be
// read without the others.

import type { TrackerLine } from '../../../../common/agent-lines'
import { getRunLogsWhere } from '../../../session'
import { terminalIn } from '../../common/log'
import type { Stage06Memory } from './memory'
import type { Focus } from './records'

const LINES_SHOWN = 400

/** The terminal of a task. With null, that of the turn that plans the phase. */
export const termKey = (phase: number, task: string | null): string =>
  task === null ? `plan:${phase}` : `task:${phase}:${task}`

/** The terminal of an attempt at mending the phase's pull request. */
export const fixKey = (phase: number, fix: number): string => `fix:${phase}:${fix}`

/** The terminal of a task that mends what a later stage has found. */
export const fixTaskKey = (id: string): string => `fixtask:${id}`

export const focusKey = ({ phase, task, fix }: Focus): string =>
  fix === undefined ? termKey(phase, task) : fixKey(phase, fix)

/**
 * The newest run's lines under this key. Throws when a newer run can't be read. `phase` is the number of the key's phase: since
 * numbers are given again when the plan changes, lines from before that phase began belong to another one.
 */
export async function readTermKey(
  { runs, phases }: Pick<Stage06Memory, 'runs' | 'phases'>,
  key: string,
  phase: number | null = null,
): Promise<TrackerLine[]> {
  const row = phases.find(({ api }) => api.number === phase)
  if (row && !row.startedAt) return []
  const since = row?.startedAt ?? ''
  for (const { id } of runs.toReversed()) {
    const read = await getRunLogsWhere(id, { stream: 'stdout', toolInvocationId: key })
    if (!read.ok) throw new Error(read.error.message)
    const lines = read.data.flatMap(({ text, ts }) => (ts >= since ? terminalIn(text) : []))
    if (lines.length) return lines.slice(-LINES_SHOWN)
  }
  return []
}

/** The terminal of a task's earlier turns, for the next one to go on with. */
export async function taskLines(record: Stage06Memory, phase: number, task: string): Promise<TrackerLine[]> {
  const { focus, focusLines } = record
  const isInFocus = focus?.phase === phase && focus.task === task && focus.fix === undefined
  if (isInFocus && focusLines.length) return focusLines
  return readTermKey(record, termKey(phase, task), phase).catch(() => [])
}

/** Reads the terminal of what the stage has worked on last. It is shown while no turn is under way. */
export async function readFocus(record: Stage06Memory): Promise<void> {
  const key = record.focus ? focusKey(record.focus) : lastFixTaskKey(record)
  if (!key) return
  const lines = await readTermKey(record, key, record.focus?.phase).catch(() => [])
  if (!record.tracker) record.focusLines = lines
}

function lastFixTaskKey({ events }: Stage06Memory): string | null {
  const start = events.findLast(event => event.type === 'fix-task-start')
  return start ? fixTaskKey(start.taskId) : null
}
