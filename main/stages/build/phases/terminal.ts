// The small terminals of the agents' turns, as the runs' logs keep them: each under a key of its own, so that one can be read
// without the others.

import type { TrackerLine } from '../../../../common/agent-lines'
import { getRunLogsWhere } from '../../../session'
import { terminalIn } from '../../common/log'
import type { Stage06Memory } from './memory'
import type { Focus } from './records'

const LINES_SHOWN = 400

export const termKey = (phase: number, task: string | null): string =>
  task === null ? `plan:${phase}` : `task:${phase}:${task}`
export const fixKey = (phase: number, fix: number): string => `fix:${phase}:${fix}`
export const fixTaskKey = (id: string): string => `fixtask:${id}`

export const focusKey = ({ phase, task, fix }: Focus): string =>
  fix === undefined ? termKey(phase, task) : fixKey(phase, fix)

/**
 * The terminal of the newest run that has any. Throws when a newer run can't be read. Numbers are given again when the
 * plan changes: what was written before the phase with that number began belongs to another phase.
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

/** The terminal that a turn goes on with. */
export async function taskLines(record: Stage06Memory, phase: number, task: string): Promise<TrackerLine[]> {
  const { focus, focusLines } = record
  const isInFocus = focus?.phase === phase && focus.task === task && focus.fix === undefined
  if (isInFocus && focusLines.length) return focusLines
  return readTermKey(record, termKey(phase, task), phase).catch(() => [])
}

/** What the stage has worked on last, when nothing is under way. */
export async function readFocus(record: Stage06Memory): Promise<void> {
  const fixTask = record.events.findLast(event => event.type === 'fix-task-start')
  const key = record.focus ? focusKey(record.focus) : fixTask ? fixTaskKey(fixTask.taskId) : null
  if (!key) return
  const lines = await readTermKey(record, key, record.focus?.phase).catch(() => [])
  if (!record.tracker) record.focusLines = lines
}
