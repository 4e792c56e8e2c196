/** What the status file, which the maker's other applications read, is told of runs. Its texts are Portuguese. */
import type { EcosystemPatch, RecentItem } from '../../../main/core/ecosystem/status'
import type { Run, RunStatus } from '../../../main/session/records'
import { pad2 } from '../format'

const MOST_RECENT = 20

/** Kept for the window's life, and forgotten at sign-out. */
let recent: readonly RecentItem[] = []
let weekRuns: number | null = null

export const recentRuns = () => recent
export const weekHighlight = () => highlightOf(weekRuns)

/** Puts these runs before those that are remembered already. Each run is there once. */
export function rememberRecent(items: readonly RecentItem[]) {
  const byId = new Map<string, RecentItem>()
  for (const item of [...items, ...recent]) {
    if (item.id && !byId.has(item.id)) byId.set(item.id, item)
  }
  recent = [...byId.values()].slice(0, MOST_RECENT)
}

export function setWeekRuns(count: number | null) {
  weekRuns = count
}

export function forgetRuns() {
  recent = []
  weekRuns = null
}

/** Tells the main process, which writes the file. No answer comes. */
export function publishEcosystem(patch: EcosystemPatch) {
  try {
    window.plovin?.ecosystem.update(patch)
  } catch {
    // The status file is a courtesy to other applications: no screen may fail over it.
  }
}

type Timed = Pick<Run, 'startedAt' | 'finishedAt'>
const timeOf = (run: Timed) => run.finishedAt ?? run.startedAt

/** Counts the runs since Monday, 00:00. */
export function weekRunCount(runs: readonly Timed[], now = new Date()): number {
  const sinceMonday = (now.getDay() + 6) % 7
  const monday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - sinceMonday).getTime()
  return runs.filter(run => Date.parse(timeOf(run) ?? '') >= monday).length
}

export function highlightOf(count: number | null): string | null {
  if (!count || count < 0) return null
  return count === 1 ? '1 execução nesta semana' : `${count} execuções nesta semana`
}

/** "03 · Visual identity em halden/tidewatch" */
function runTitle(stageNumber: number, stageName?: string | null, repository?: string | null): string {
  const stage = [pad2(stageNumber), stageName].filter(Boolean).join(' · ')
  return repository?.trim() ? `${stage} em ${repository.trim()}` : stage
}

const DETAIL: Partial<Record<RunStatus, string>> = {
  queued: 'Em andamento',
  running: 'Em andamento',
  failed: 'Execução com falha',
  needs_review: 'Aguardando revisão',
  canceled: 'Execução cancelada',
}

/** "Tidewatch · Aguardando revisão". The workspace is named only for a user who has several. */
export function runDetail(status: RunStatus, workspaceName?: string | null, comments = 0): string {
  const remarks = status === 'done' && comments > 0 && `${comments} comentário${comments === 1 ? '' : 's'}`
  return [workspaceName, DETAIL[status] ?? 'Execução concluída', remarks].filter(Boolean).join(' · ')
}

const runUrl = (runId: string, workspaceId: string) =>
  `plovin-sdlc://runs/${encodeURIComponent(runId)}?workspace=${encodeURIComponent(workspaceId)}`

interface RunPlace {
  stageName?: string | null
  repository?: string | null
  comments?: number
}

interface Workspace {
  workspaceId: string
  workspaceName: string
  manyWorkspaces: boolean
  projectOf: (run: Run) => RunPlace | undefined
}

export function recentFromRuns(
  runs: readonly Run[],
  { workspaceId, workspaceName, manyWorkspaces, projectOf }: Workspace,
): RecentItem[] {
  return runs.slice(0, MOST_RECENT).flatMap(run => {
    const endedAt = timeOf(run)
    if (!endedAt) return []
    const { stageName, repository, comments } = projectOf(run) ?? {}
    return {
      id: run.id,
      title: runTitle(run.stageNumber, stageName, repository),
      detail: runDetail(run.status, manyWorkspaces ? workspaceName : null, comments),
      at: endedAt,
      url: runUrl(run.id, workspaceId),
    }
  })
}
