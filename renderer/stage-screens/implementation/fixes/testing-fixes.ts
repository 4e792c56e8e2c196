/**
 * How the fixes stand that the testing stage has asked for. It lets its own agent make most of them, and the build
 * stage hears only how each has ended: what happens meanwhile has to be read from the testing stage.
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

interface SeenFixes {
  /** The keys are the findings’ ids. */
  fixes: Record<string, Fix>
  /** What the testing stage’s agent writes now. The key names the fix, as "fix:fnd_1". */
  live: { key: string; lines: TrackerLine[] } | null
}

export interface FollowedFixes {
  /** Null when no fixes were asked for. */
  round: ReturnFixRound | null
  live: SeenFixes['live']
}

/** The build’s round of fixes, each as it stands now in the testing stage. */
export function useTestingFixes({ projectId, fixes: round, phase, working }: Stage06View): FollowedFixes {
  // While the stage is sent back, the build makes the fixes itself and knows best how they stand.
  const followsTesting = Boolean(round?.tasks.length) && phase !== 'returned' && !working
  const tasksAfter = (seenFixes: SeenFixes | null) =>
    round?.tasks.map(task => withLive(task, seenFixes?.fixes[task.findingId ?? ''])) ?? []
  const { data: seenFixes } = useGlance('stage07.fixes', () => window.plovin!.stage07, {
    projectId: followsTesting ? projectId : null,
    extract: fixesInView,
    everyMs: lastSeen => (tasksAfter(lastSeen).some(isUnderWay) ? ASK_MS : null),
  })
  return { round: round && { ...round, tasks: tasksAfter(seenFixes) }, live: seenFixes?.live ?? null }
}

const isUnderWay = ({ status }: ReturnFixTask) => status === 'pending' || status === 'in_progress'

const fixesInView = ({ checks, live }: Stage07View): SeenFixes => ({
  fixes: Object.fromEntries(
    checks.flatMap(({ findings }) =>
      findings.flatMap(({ id, fix }) =>
        fix ? [[id, { status: fix.status, commit: fix.commit, reason: fix.reason }] as const] : [],
      ),
    ),
  ),
  live: live?.key.startsWith('fix:') ? { key: live.key, lines: terminalLines(live.lines) } : null,
})

const TASK_STATUS: Record<FixStatus, TaskStatus> = {
  queued: 'pending',
  running: 'in_progress',
  done: 'done',
  blocked: 'blocked',
  failed: 'failed',
}

/** The fix task with the status that the testing stage has for it now. */
function withLive(task: ReturnFixTask, fix: Fix | undefined): ReturnFixTask {
  const isBeingFixed = fix?.status === 'queued' || fix?.status === 'running'
  // The testing stage may have given up on a finding that the build has mended since.
  const isSettled = task.status === 'done' || task.status === 'canceled'
  if (!fix || (isSettled && !isBeingFixed)) return task
  return { ...task, status: TASK_STATUS[fix.status], commit: fix.commit ?? task.commit, reason: fix.reason }
}

const LINE_KIND: Record<LineLevel, TrackerLine['kind']> = {
  cmd: 'tool',
  ok: 'ok',
  error: 'err',
  warn: 'info',
  info: 'text',
}

const terminalLines = (lines: readonly OutputLine[]): TrackerLine[] =>
  lines.map(({ level, text }) => ({ kind: LINE_KIND[level], text }))

/** Names the fix in the testing stage’s view and logs. Null for a fix that belongs to no finding. */
export const fixKey = ({ findingId }: Pick<ReturnFixTask, 'findingId'>) => findingId && `fix:${findingId}`

/** What the testing stage’s agent has written on a fix. */
export async function testingLog(projectId: string, key: string): Promise<Result<TrackerLine[]>> {
  const answer = await window.plovin!.stage07.checkLog(projectId, key)
  return answer.ok ? { ok: true, data: terminalLines(answer.data) } : answer
}
