/**
 * The fixes as the testing stage knows them. It has most of them made itself, and tells the build only how each has
 * ended.
 */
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
import { ask, usePolling } from '../../../ui/data'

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
  const { seen, lookAgain } = useGlance('stage07.fixes', () => window.plovin!.stage07, {
    projectId: follows ? projectId : null,
    look: lookAt,
  })
  const tasks = round?.tasks.map(task => withLive(task, seen?.fixes[task.findingId ?? ''])) ?? []
  const isUnderWay = tasks.some(({ status }) => status === 'pending' || status === 'in_progress')
  usePolling(lookAgain, follows && isUnderWay, ASK_MS)
  return { round: round && { ...round, tasks }, live: seen?.live ?? null }
}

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

export function withLive(task: ReturnFixTask, fix: Fix | undefined): ReturnFixTask {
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

/** What the agent has written in the testing stage; nothing when it can’t be had. */
export async function testingLog(projectId: string, key: string): Promise<TrackerLine[]> {
  const answer = await ask(() => window.plovin!.stage07.checkLog(projectId, key))
  return answer.ok ? linesOf(answer.data) : []
}
