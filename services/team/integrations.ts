// The tools that a workspace has connected under Integrations: their
// status, their connection checks, and what was done with them.

import type { Selectable } from 'kysely'
import { z } from 'zod'
import { LONGEST } from '../../common/limits'
import { CONNECTION_TYPES, INTEGRATION_STATUSES, isTool, toolName } from '../../common/tools'
import type {
  ConnectionCheck,
  IntegrationCall,
  IntegrationRecord,
  IntegrationStatus,
} from '../../main/integrations/records'
import type { IntegrationsSummary } from '../../main/session/records'
import type { House } from '../house'
import { answer } from '../http/answers'
import { queryNumber, readBody, Time } from '../http/body'
import { type App, allowed, type Request } from '../http/caller'
import { Refusal } from '../http/refusal'
import type { Db } from '../storage/records'
import type { TeamTables } from './tables'

/** A tool's record has this many of its last calls. */
const CALLS_SHOWN = 10
const DAY_MS = 24 * 60 * 60 * 1000

const Status = z.enum(INTEGRATION_STATUSES)
/**
 * A missing expiry and an explicit null are both stored as null, and a missing config as an empty
 * object.
 */
const Registration = z.object({
  connectionType: z.enum(CONNECTION_TYPES),
  status: Status,
  tokenExpiry: Time.nullish(),
  config: z.record(z.string().max(200), z.string().max(LONGEST.toolFact)).default({}),
})
const IntegrationChange = z.object({ status: Status.optional(), lastUsedAt: Time.optional() })
/**
 * The range is checked before rounding, so -0.4 is refused and not rounded to zero.
 */
const Check = z.object({
  ok: z.boolean(),
  latencyMs: z.number().min(0).max(1e9).transform(Math.round).nullish(),
  message: z.string().max(LONGEST.toolAnswer).default(''),
})

/**
 * Reading is open to callers without canManageIntegrations, while the routes that change or log
 * something ask for it. Each query is limited to the caller's own workspace, which comes from the
 * caller and not from the request's path or body.
 */
export function integrationRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/integrations', async c => answer(c, await integrationsOf(db, c.get('caller').workspaceId)))

  // Stands before the route with :tool, which would otherwise take "summary" for a tool's id and
  // answer that it is unknown.
  app.get('/integrations/summary', async c => {
    const rows = await selectIntegrations(db, c.get('caller').workspaceId).execute()
    return answer(c, summaryOf(rows, house.now()))
  })

  app.get('/integrations/:tool', async c => answer(c, await integrationFor(c, db)))

  app.put('/integrations/:tool', allowed('canManageIntegrations'), async c => {
    const key = { workspace_id: c.get('caller').workspaceId, tool_id: toolOf(c) }
    const registration = await readBody(c, Registration)
    const values = {
      status: registration.status,
      connection_type: registration.connectionType,
      token_expiry: registration.tokenExpiry ?? null,
      config: JSON.stringify(registration.config),
    }
    // The record and its log entry are stored together or not at all. On a conflict just the
    // columns in values are overwritten, so a tool that is registered again keeps its
    // last_used_at; a new one starts with null.
    await db.transaction().execute(async tx => {
      await tx
        .insertInto('integrations')
        .values({ ...key, ...values, last_used_at: null })
        .onConflict(conflict => conflict.columns(['workspace_id', 'tool_id']).doUpdateSet(values))
        .execute()
      await logCall(tx, house, key, { operation: 'upsert', ok: true })
    })
    return answer(c, await integrationFor(c, db))
  })

  app.patch('/integrations/:tool', allowed('canManageIntegrations'), async c => {
    const { status, lastUsedAt } = await readBody(c, IntegrationChange)
    // Fields that the request leaves out are not spread into the update, so their columns stay as
    // they are. An empty change still counts as a patch and is logged.
    const changed = await changeIntegration(house, c, 'patch', {
      ...(status && { status }),
      ...(lastUsedAt && { last_used_at: lastUsedAt }),
    })
    return answer(c, changed)
  })

  app.delete('/integrations/:tool', allowed('canManageIntegrations'), async c => {
    // Keeps the row, with its connection type and last use, but drops the config and the token's
    // expiry. A later PUT fills the same row again.
    await changeIntegration(house, c, 'disconnect', {
      status: 'disconnected',
      token_expiry: null,
      config: '{}',
    })
    return c.body(null, 204)
  })

  // Needs no record of the tool, so it also lists checks made before the tool was first connected.
  app.get('/integrations/:tool/connection-checks', async c => {
    const rows = await db
      .selectFrom('integration_calls')
      .selectAll()
      .where('workspace_id', '=', c.get('caller').workspaceId)
      .where('tool_id', '=', toolOf(c))
      .where('operation', '=', 'connection_check')
      .orderBy('serial', 'desc')
      .limit(queryNumber(c, 'limit', { min: 1, max: 100, default: 10 }))
      .execute()
    return answer(c, rows.map(checkRecord))
  })

  // The first passing test of a tool is posted before the tool has a record.
  app.post('/integrations/:tool/connection-checks', allowed('canManageIntegrations'), async c => {
    const key = { workspace_id: c.get('caller').workspaceId, tool_id: toolOf(c) }
    const check = await readBody(c, Check)
    // Logs the result and nothing more: a failed check doesn't change the tool's status. The
    // stored row supplies the id and the time for the answer.
    const row = await logCall(db, house, key, { operation: 'connection_check', ...check })
    return answer(c, checkRecord(row), 201)
  })
}

/**
 * Shared by PATCH and DELETE: updates the row, logs the operation in the same transaction, then
 * reads the record afresh, so that the answer already shows this call in recentCalls.
 */
async function changeIntegration(
  house: House,
  c: Request,
  operation: 'patch' | 'disconnect',
  values: Partial<TeamTables['integrations']>,
): Promise<IntegrationRecord> {
  const key = { workspace_id: c.get('caller').workspaceId, tool_id: toolOf(c) }
  await house.db.transaction().execute(async tx => {
    const changed = await tx
      .updateTable('integrations')
      // An update needs a column to set, even when the request changes
      // nothing. Its count tells whether there is such a record.
      .set({ tool_id: key.tool_id, ...values })
      .where('workspace_id', '=', key.workspace_id)
      .where('tool_id', '=', key.tool_id)
      .executeTakeFirst()
    // Throwing here rolls the transaction back, so a change to a tool without a record leaves no
    // log entry.
    if (!changed.numUpdatedRows) throw notConnected(key.tool_id)
    await logCall(tx, house, key, { operation, ok: true })
  })
  return integrationFor(c, house.db)
}

/** All tools of a workspace, each with its last calls. */
async function integrationsOf(db: Db, workspaceId: string): Promise<IntegrationRecord[]> {
  const rows = await selectIntegrations(db, workspaceId).execute()
  // One query fetches the calls of all tools, cut off for each tool separately, so a busy tool
  // can't crowd out a quiet one. If a tool has calls with serials 1 to 13, the subquery skips nine
  // and finds 4, and the calls 4 to 13 remain.
  const calls = await db
    .selectFrom('integration_calls as call')
    .selectAll()
    .where('workspace_id', '=', workspaceId)
    // The serial of the oldest call of this tool that is still shown, or 0 when the tool has fewer.
    .where('serial', '>=', query =>
      query.fn.coalesce(
        query
          .selectFrom('integration_calls as later')
          .select('later.serial')
          .whereRef('later.workspace_id', '=', 'call.workspace_id')
          .whereRef('later.tool_id', '=', 'call.tool_id')
          .orderBy('later.serial', 'desc')
          .limit(1)
          .offset(CALLS_SHOWN - 1),
        query.lit(0),
      ),
    )
    .orderBy('serial', 'desc')
    .execute()
  // Filtering keeps the order, newest first. Calls of a tool that has checks but no record match
  // no row and are dropped.
  return rows.map(row => {
    const ownCalls = calls.filter(call => call.tool_id === row.tool_id)
    return integrationRecord(row, ownCalls)
  })
}

/** The status of each connected tool, by the tool's id. */
export async function toolStatuses(
  db: Db,
  workspaceId: string,
): Promise<ReadonlyMap<string, IntegrationStatus>> {
  // A disconnected tool still has its row, so it is in the map with the status "disconnected". A
  // tool that was never registered is missing from it.
  const rows = await selectIntegrations(db, workspaceId).execute()
  return new Map(rows.map(row => [row.tool_id, row.status]))
}

/** What the sidebar shows: a tool that can't be reached comes first, then the token that ends soonest. */
export function summaryOf(
  rows: Pick<TeamTables['integrations'], 'tool_id' | 'status' | 'token_expiry'>[],
  now: Date,
): IntegrationsSummary {
  // Takes the first in the order of the rows, which selectIntegrations sorts by tool id.
  const unreachable = rows.find(row => row.status === 'unreachable')
  // "~" comes after all digits: tokens of which nobody knows when they end come last.
  const [expiring] = rows
    .filter(row => row.status === 'token_expiring')
    .sort((one, other) => (one.token_expiry ?? '~').localeCompare(other.token_expiry ?? '~'))
  const urgent = unreachable ?? expiring
  const trouble = urgent ? troubleOf(urgent.status, urgent.token_expiry, now) : ''
  // A tool whose token is expiring still counts as connected, even while it is also the most
  // urgent one.
  return {
    connected: rows.filter(row => row.status === 'connected' || row.status === 'token_expiring').length,
    mostUrgent: urgent
      ? {
          toolId: urgent.tool_id,
          status: urgent.status,
          message: `${toolName(urgent.tool_id)} ${trouble}`,
          trouble,
        }
      : null,
  }
}

/** What is wrong with a tool, as the end of a sentence that begins with its name. */
function troubleOf(status: IntegrationStatus, expiry: string | null, now: Date): string {
  if (status === 'unreachable') return 'is unreachable'
  if (!expiry) return 'token is expiring'
  // Part of a day counts as a whole one: an hour before the end reads "1d". At the very moment of
  // the end, or after it, the result is not above zero and the token has expired.
  const days = Math.ceil((Date.parse(expiry) - now.getTime()) / DAY_MS)
  return days > 0 ? `token expires in ${days}d` : 'token expired'
}

/**
 * Returns a query that hasn't run yet, so that integrationFor can narrow it to one tool. The
 * sorting gives lists a steady order and decides which of several unreachable tools the summary
 * names.
 */
const selectIntegrations = (db: Db, workspaceId: string) =>
  db.selectFrom('integrations').selectAll().where('workspace_id', '=', workspaceId).orderBy('tool_id')

/** The id of the tool that the request is about. */
function toolOf(c: Request): string {
  // Throws for an unknown id, so the routes that call this before their query never store or look
  // up such a tool.
  const tool = c.req.param('tool') ?? ''
  if (!isTool(tool)) throw new Refusal('not_found', 'Plovin doesn’t know this tool.')
  return tool
}

const notConnected = (tool: string) =>
  new Refusal('not_found', `${toolName(tool)} isn’t connected in this workspace.`)

/**
 * Refuses a tool without a record even if checks of it were logged, but still answers for a
 * disconnected one. After a change it must run once the transaction is over, since it reads
 * through the db that it is given.
 */
async function integrationFor(c: Request, db: Db): Promise<IntegrationRecord> {
  const tool = toolOf(c)
  const workspaceId = c.get('caller').workspaceId
  const row = await selectIntegrations(db, workspaceId).where('tool_id', '=', tool).executeTakeFirst()
  if (!row) throw notConnected(tool)
  const calls = await db
    .selectFrom('integration_calls')
    .selectAll()
    .where('workspace_id', '=', workspaceId)
    .where('tool_id', '=', tool)
    .orderBy('serial', 'desc')
    .limit(CALLS_SHOWN)
    .execute()
  return integrationRecord(row, calls)
}

/**
 * Pass the transaction as db when the entry belongs to a change, so that both are undone together.
 * Latency and message are null for calls that have none, and the time comes from the house's
 * clock.
 */
function logCall(
  db: Db,
  house: House,
  key: { workspace_id: string; tool_id: string },
  call: { operation: IntegrationCall['operation']; ok: boolean; latencyMs?: number | null; message?: string },
) {
  return db
    .insertInto('integration_calls')
    .values({
      ...key,
      operation: call.operation,
      ok: call.ok ? 1 : 0,
      latency_ms: call.latencyMs ?? null,
      message: call.message ?? null,
      at: house.now().toISOString(),
    })
    .returningAll()
    .executeTakeFirstOrThrow()
}

type CallRow = Selectable<TeamTables['integration_calls']>

/**
 * Expects the calls newest first and already cut to the number shown, as it neither sorts nor
 * limits them. The config is stored as JSON text and parsed here.
 */
const integrationRecord = (row: TeamTables['integrations'], calls: CallRow[]): IntegrationRecord => ({
  toolId: row.tool_id,
  name: toolName(row.tool_id),
  status: row.status,
  connectionType: row.connection_type,
  tokenExpiry: row.token_expiry,
  config: JSON.parse(row.config),
  lastUsedAt: row.last_used_at,
  recentCalls: calls.map(call => ({ operation: call.operation, ok: call.ok === 1, at: call.at })),
})

/**
 * The id is made from the row's serial, so serial 7 gives "chk_7". A message that was stored as
 * null reads as an empty text.
 */
const checkRecord = (row: CallRow): ConnectionCheck => ({
  id: `chk_${row.serial}`,
  ok: row.ok === 1,
  latencyMs: row.latency_ms,
  message: row.message ?? '',
  at: row.at,
})
