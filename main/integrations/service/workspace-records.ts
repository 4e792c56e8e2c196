// What the workspace has noted down about tools, and noting down that they were used.

import { LONGEST } from '../../../common/limits'
import { shortened } from '../../core/process'
import type { Result } from '../../core/result'
import { activeWorkspaceId, call, inWorkspace, path } from '../../session'
import type { ConnectionCheck, IntegrationRecord } from '../records'

const RECORD_AGAIN_AFTER_MS = 10 * 60_000
const LONGEST_MESSAGE = 500

export const recordPath = (toolId: string): string => path`/integrations/${toolId}`

export const getRecord = (toolId: string): Promise<Result<IntegrationRecord>> =>
  call('GET', recordPath(toolId))

export const listChecks = (toolId: string, limit = 5): Promise<Result<ConnectionCheck[]>> =>
  call('GET', `${recordPath(toolId)}/connection-checks?limit=${limit}`)

/** The record of a tool that the workspace uses; null for one that it doesn't, or that can't be read. */
async function recordInUse(toolId: string): Promise<IntegrationRecord | null> {
  const record = await getRecord(toolId)
  return record.ok && record.data.status !== 'disconnected' ? record.data : null
}

/** The service refuses longer messages. A list of twenty servers gets there. */
export const recordCheck = (
  toolId: string,
  outcome: { ok: boolean; latencyMs: number | null; message: string },
) =>
  call('POST', `${recordPath(toolId)}/connection-checks`, {
    ...outcome,
    message: shortened(outcome.message, LONGEST.toolAnswer),
  })

export const putRecord = (
  toolId: string,
  { config, ...record }: Pick<IntegrationRecord, 'connectionType' | 'status' | 'tokenExpiry' | 'config'>,
) => {
  const rows = Object.entries(config).map(([label, value]) => [label, shortened(value, LONGEST.toolFact)])
  return call<IntegrationRecord>('PUT', recordPath(toolId), { ...record, config: Object.fromEntries(rows) })
}

export const patchRecord = (
  toolId: string,
  change: Partial<Pick<IntegrationRecord, 'status' | 'lastUsedAt'>>,
) => call<IntegrationRecord>('PATCH', recordPath(toolId), change)

interface Use {
  ok: boolean
  message?: string
  /** A failure that won't pass by itself. */
  lasting?: boolean
}

const lastRecordedAt = new Map<string, number>()

/** After a stage has used a tool. Said often, noted down now and then; `force` always does. Never fails. */
export async function recordUse(toolId: string, { ok, message = '', lasting }: Use, { force = false } = {}) {
  if (!ok && !lasting) return
  const key = [activeWorkspaceId(), toolId, ok].join()
  if (!force && Date.now() - (lastRecordedAt.get(key) ?? 0) < RECORD_AGAIN_AFTER_MS) return
  lastRecordedAt.set(key, Date.now())
  if (!(await recordInUse(toolId))) return
  if (ok) await patchRecord(toolId, { lastUsedAt: new Date().toISOString() })
  else await recordCheck(toolId, { ok, latencyMs: 0, message: message.slice(0, LONGEST_MESSAGE) })
}

const LATER_MS = 1000

/** The same for what has gone well. Nobody waits for it, and what the tool has brought is written down first. */
export function noteSuccessfulUse(toolId: string): void {
  const note = () => void recordUse(toolId, { ok: true }).catch(() => {})
  // By then the user may look at another workspace, or somebody else be signed in.
  inWorkspace(activeWorkspaceId(), () => setTimeout(note, LATER_MS).unref())
}

/** A test that the user has watched. */
export async function recordProbe(
  toolId: string,
  outcome: { ok: boolean; latencyMs: number; message: string },
) {
  if (!(await recordInUse(toolId))) return
  await recordCheck(toolId, outcome)
  if (outcome.ok) await patchRecord(toolId, { lastUsedAt: new Date().toISOString() })
}

/**
 * After a tool that the whole workspace uses didn't answer. Its stages wait by that, but whoever starts one has it tested
 * again first: it may be this computer alone that doesn't reach it. Never fails.
 */
export async function markUnreachable(toolId: string, message: string, latencyMs: number | null) {
  if (!(await recordInUse(toolId))) return
  await recordCheck(toolId, { ok: false, latencyMs, message })
  await patchRecord(toolId, { status: 'unreachable' })
}
