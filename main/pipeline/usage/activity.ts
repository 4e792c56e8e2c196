// Counts how long people look at the stages. The screens report every few seconds. Their reports are added up here, and
// sent to the service once a minute.

import { MOST_STAGES } from '../../../common/pipelines'
import { device } from '../../core/device'
import { activeWorkspaceId, inWorkspace, isWorkspaceId, path } from '../../session'
import { send } from './send'

const FLUSH_MS = 60_000
/** One report can't count for more seconds than this. */
const MAX_REPORT_S = 600

interface StageActivity {
  workspaceId: string | null
  projectId: string
  stageNumber: number
  seconds: number
  /** From the beginning of what the first report tells of to the arrival of the last one, both in milliseconds. */
  from: number
  to: number
}

let pending = new Map<string, StageActivity>()
let timer: NodeJS.Timeout | null = null

/** Adds a screen's report. One that makes no sense is ignored. Where it names no workspace, it counts for the one that is open now. */
export function addActivity(
  projectId: string,
  stageNumber: number,
  reportedSeconds: number,
  workspaceId: string | null,
): void {
  const seconds = Math.min(Math.round(reportedSeconds), MAX_REPORT_S)
  const isStage = Number.isInteger(stageNumber) && stageNumber >= 1 && stageNumber <= MOST_STAGES
  if (typeof projectId !== 'string' || !projectId || !isStage || !(seconds > 0)) return

  const workspace = isWorkspaceId(workspaceId) ? workspaceId : activeWorkspaceId()
  const key = `${workspace ?? ''}:${projectId}:${stageNumber}`
  const to = Date.now()
  const activity = pending.get(key)
  if (activity) {
    activity.seconds += seconds
    activity.to = to
  } else {
    const from = to - seconds * 1000
    pending.set(key, { workspaceId: workspace, projectId, stageNumber, seconds, from, to })
  }
  timer ??= setTimeout(flushActivity, FLUSH_MS).unref()
}

/** Sends what was counted since the last time. When the service can't be reached, that is lost. */
export async function flushActivity(): Promise<void> {
  if (timer) clearTimeout(timer)
  timer = null
  const entries = [...pending.values()]
  pending = new Map()
  await Promise.all(entries.map(entry => inWorkspace(entry.workspaceId, () => sendActivity(entry))))
}

const sendActivity = ({ projectId, stageNumber, seconds, from, to }: StageActivity) =>
  send('activity', 'POST', path`/projects/${projectId}/stages/${stageNumber}/activity`, {
    activeSeconds: seconds,
    from: new Date(from).toISOString(),
    to: new Date(to).toISOString(),
    deviceId: device(),
  })
