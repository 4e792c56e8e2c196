// How long people have looked at the stages. The screens report every few seconds; what they report is added up here
// and sent once a minute.

import { MOST_STAGES } from '../../../common/pipelines'
import { device } from '../../core/device'
import { activeWorkspaceId, inWorkspace, isWorkspaceId, path } from '../../session'
import { send } from './send'

const FLUSH_MS = 60_000
const MAX_REPORT_S = 600

interface StageActivity {
  workspaceId: string | null
  projectId: string
  stageNumber: number
  seconds: number
  from: number
  to: number
}

let pending = new Map<string, StageActivity>()
let timer: NodeJS.Timeout | null = null

/** Makes nothing of a report that makes no sense. */
export function addActivity(
  projectId: string,
  stageNumber: number,
  reported: number,
  workspaceId: string | null,
): void {
  const seconds = Math.min(Math.round(reported), MAX_REPORT_S)
  const isStage = Number.isInteger(stageNumber) && stageNumber >= 1 && stageNumber <= MOST_STAGES
  if (typeof projectId !== 'string' || !projectId || !isStage || !(seconds > 0)) return
  const workspace = isWorkspaceId(workspaceId) ? workspaceId : activeWorkspaceId()
  const key = `${workspace ?? ''}:${projectId}:${stageNumber}`
  const to = Date.now()
  const known = pending.get(key)
  if (known) {
    known.seconds = known.seconds + seconds
    known.to = to
  } else {
    const from = to - seconds * 1000
    pending.set(key, { workspaceId: workspace, projectId, stageNumber, seconds, from, to })
  }
  timer ??= setTimeout(flushActivity, FLUSH_MS).unref()
}

/** Sends what has come together. What isn't taken then is forgotten. */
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
