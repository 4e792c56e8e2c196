/**
 * The fixes as the testing stage knows them. It has most of them made itself, and tells the build only how each has
 * ended.
 */
import type { Result } from '../../../../main/core/result'
import type {
  ReturnFixRound,
  ReturnFixTask,
  Stage06View,
  TaskStatus,
  TrackerLine,
} from '../../../../main/stages/build/phases/records'
import type {
  FixState,
  FixStatus,
  LineLevel,
  OutputLine,
  Stage07View,
} from '../../../../main/stages/checks/records'
import { useGlance } from '../../../library/glance'

const ASK_MS = 3000

type Fix = Pick<FixState, 'status' | 'commit' | 'reason'>

interface Seen {
  /** By the finding’s id. */
  fixes: Record<string, Fix>
  /** What the agent writes now: "fix:fnd_1" */
  live: { key: string; lines: TrackerLine[] } | null
}

export interface FollowedFixes {
  /** Null: there is nothing to mend. */
  round: ReturnFixRound | null
  live: Seen['live']
}

/** `round` is the build’s own, with what has become of its fixes since. */
export function useTestingFixes({ projectId, fixes: round, phase, working }: Stage06View): FollowedFixes {
  // What was sent back is mended by the build itself.
  const follows = Boolean(round?.tasks.length) && phase !== 'returned' && !working
  const tasksWith = (seen: Seen | null) =>
    round?.tasks.map(task => withLive(task, seen?.fixes[task.findingId ?? ''])) ?? []
  const { data: seen } = useGlance('stage07.fixes', () => window.plovin!.stage07, {
    projectId: follows ? projectId : null,
    look: lookAt,
    everyMs: known => (tasksWith(known).some(isUnderWay) ? ASK_MS : null),
  })
  return { round: round && { ...round, tasks: tasksWith(seen) }, live: seen?.live ?? null }
}

const isUnderWay = ({ status }: ReturnFixTask) => status === 'pending' || status === 'in_progress'

const lookAt = ({ checks, live }: Stage07View): Seen => ({
  fixes: Object.fromEntries(
    checks.flatMap(({ findings }) =>
      findings.flatMap(({ id, fix }) =>
        fix ? [[id, { status: fix.status, commit: fix.commit, reason: fix.reason }] as const] : [],
      ),
    ),
  ),
  live: live?.key.startsWith('fix:') ? { key: live.key, lines: linesOf(live.lines) } : null,
})

const STATUS: Record<FixStatus, TaskStatus> = {
  queued: 'pending',
  running: 'in_progress',
  done: 'done',
  blocked: 'blocked',
  failed: 'failed',
}

function withLive(task: ReturnFixTask, fix: Fix | undefined): ReturnFixTask {
  const isUnderWay = fix?.status === 'queued' || fix?.status === 'running'
  // The build may have mended since what the testing stage couldn’t.
  const isSettled = task.status === 'done' || task.status === 'canceled'
  if (!fix || (isSettled && !isUnderWay)) return task
  return { ...task, status: STATUS[fix.status], commit: fix.commit ?? task.commit, reason: fix.reason }
}

const KIND: Record<LineLevel, TrackerLine['kind']> = {
  cmd: 'tool',
  ok: 'ok',
  error: 'err',
  warn: 'info',
  info: 'text',
}

const linesOf = (lines: readonly OutputLine[]): TrackerLine[] =>
  lines.map(({ level, text }) => ({ kind: KIND[level], text }))

export const fixKey = ({ findingId }: Pick<ReturnFixTask, 'findingId'>) => findingId && `fix:${findingId}`

/** What the agent has written in the testing stage. */
export async function testingLog(projectId: string, key: string): Promise<Result<TrackerLine[]>> {
  const answer = await window.plovin!.stage07.checkLog(projectId, key)
  return answer.ok ? { ok: true, data: linesOf(answer.data) } : answer
}
