// Reads and writes the workspace's records of its tools: how each is connected, how its tests went, and when it was last used.

import { LONGEST } from '../../../common/limits'
import { shortened } from '../../core/process'
import type { Result } from '../../core/result'
import { activeWorkspaceId, call, inWorkspace, path } from '../../session'
import type { ConnectionCheck, IntegrationRecord } from '../records'

/** For so long, the same use of a tool isn't noted down again. */
const MIRROR_MS = 10 * 60_000
const LONGEST_MESSAGE = 500

export const recordPath = (toolId: string): string => path`/integrations/${toolId}`

/** The record that the workspace has of a tool. */
export const get = (toolId: string): Promise<Result<IntegrationRecord>> => call('GET', recordPath(toolId))

export const listChecks = (toolId: string, limit = 5): Promise<Result<ConnectionCheck[]>> =>
  call('GET', `${recordPath(toolId)}/connection-checks?limit=${limit}`)

/** The record of a tool that is connected. Null when it isn't, or when the services don't answer. */
async function recordInUse(toolId: string): Promise<IntegrationRecord | null> {
  const record = await get(toolId)
  return record.ok && record.data.status !== 'disconnected' ? record.data : null
}

/** Notes down how a test of the tool went. The services refuse long messages, so they are shortened. */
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
  /** True for a failure that won't pass by itself. Others aren't noted down. */
  lasting?: boolean
}

/** When each use was last noted down, by workspace, tool and outcome. */
const lastRecordedAt = new Map<string, number>()

/**
 * To call after a stage has used a tool. That happens often, so it is only noted down every ten minutes, unless `force` is set. When
 * the services don't answer, nothing happens.
 */
export async function recordUse(toolId: string, { ok, message = '', lasting }: Use, { force = false } = {}) {
  if (!ok && !lasting) return
  const key = [activeWorkspaceId(), toolId, ok].join()
  if (!force && Date.now() - (lastRecordedAt.get(key) ?? 0) < MIRROR_MS) return
  lastRecordedAt.set(key, Date.now())
  if (!(await recordInUse(toolId))) return
  if (ok) await patchRecord(toolId, { lastUsedAt: new Date().toISOString() })
  // A use isn't timed, unlike a test.
  else await recordCheck(toolId, { ok, latencyMs: 0, message: message.slice(0, LONGEST_MESSAGE) })
}

const LATER_MS = 1000

/** Notes down in the background that a tool was used successfully. The delay lets the caller store its result first. */
export function noteSuccessfulUse(toolId: string): void {
  const note = () => void recordUse(toolId, { ok: true }).catch(() => {})
  // By then the user may have changed the workspace, and the note belongs to the one of now.
  inWorkspace(activeWorkspaceId(), () => setTimeout(note, LATER_MS).unref())
}

/** Notes down a test that the user has run in the terminal panel. */
export async function recordProbe(
  toolId: string,
  outcome: { ok: boolean; latencyMs: number; message: string },
) {
  if (!(await recordInUse(toolId))) return
  await recordCheck(toolId, outcome)
  if (outcome.ok) await patchRecord(toolId, { lastUsedAt: new Date().toISOString() })
}

/**
 * To call when a tool of the whole workspace hasn't answered. Stages that need it don't start then, but every start tests the tool
 * again first, because it may only be this computer that doesn't reach it.
 */
export async function markUnreachable(toolId: string, message: string, latencyMs: number | null) {
  if (!(await recordInUse(toolId))) return
  await recordCheck(toolId, { ok: false, latencyMs, message })
  await patchRecord(toolId, { status: 'unreachable' })
}
