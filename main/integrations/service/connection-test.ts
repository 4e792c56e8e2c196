// Tests a tool on this machine, and tells the workspace what is true for everybody there: a stage only starts with tools
// that work.

import type { ConnectorStatus } from '../../../common/connections'
import { TOOLS, type ToolId, toolName } from '../../../common/tools'
import { getShellEnv } from '../../core/process'
import { ok, type Result } from '../../core/result'
import { timed } from '../../core/time-limit'
import { effectiveModel } from '../../session'
import type { ConnectionTestResult } from '../answers'
import { type Connector, connectorFor } from '../connector'
import type { IntegrationRecord } from '../records'
import type { Outcome, ToolAdapter, ToolStatus } from '../tool-adapter'
import { adapterFor } from '../tools'
import { describe } from './describe'
import { unsupported } from './unsupported'
import { check, get, patch, put } from './workspace-records'

const EXPIRING_DAYS = 7
const DAY_MS = 86_400_000

export const isExpiring = (expiry: string | null, now = Date.now()): boolean =>
  expiry !== null && Date.parse(expiry) - now <= EXPIRING_DAYS * DAY_MS

interface LocalTest extends Outcome {
  latencyMs: number
  onlyHere: boolean
  config: Record<string, string>
  local: ToolStatus | null
  mcp: ConnectorStatus | null
  tokenExpiry: string | null
}

/** A test that failed is a success with `ok` false. */
export async function testConnection(toolId: string): Promise<Result<ConnectionTestResult>> {
  const [before, tested] = await Promise.all([get(toolId), runLocalTest(toolId)])
  if (!tested) return unsupported()
  const { ok: passed, message, latencyMs, local, mcp } = tested
  const known = await get(toolId)
  const problems = known.ok || known.error.code === 'not_found' ? [] : [known.error.message]
  let integration = known.ok ? known.data : null
  const registered = isRegistered(known)
  // A tool that was disconnected during the test stays out.
  if (isRegistered(before) && known.ok && !registered) {
    const left = `${toolName(toolId)} was disconnected meanwhile.`
    return ok({ ok: false, message: left, latencyMs, local, mcp, integration, mirrorError: null })
  }
  const noted = (answer: Result<unknown>) => {
    if (!answer.ok) problems.push(answer.error.message)
  }

  // An "unreachable" tool holds the stages of the whole workspace back.
  const mine = tested.onlyHere || isElsewhere(tested.config, integration?.config ?? {})
  if (passed || (registered && !mine)) {
    noted(await check(toolId, { ok: passed, latencyMs, message }))
    const written = passed ? await register(toolId, tested) : await patch(toolId, { status: 'unreachable' })
    noted(written)
    if (written.ok) integration = written.data
  }
  return ok({ ok: passed, message, latencyMs, local, mcp, integration, mirrorError: problems[0] ?? null })
}

const isRegistered = (known: Result<IntegrationRecord>): boolean =>
  known.ok && known.data.status !== 'disconnected'

/** The workspace goes on with another server of the kind, which a colleague has connected. */
const isElsewhere = (here: Record<string, string>, known: Record<string, string>): boolean =>
  ['instance', 'url'].some(row => here[row] && known[row] && here[row] !== known[row])

const register = (toolId: string, { tokenExpiry, config }: LocalTest) =>
  put(toolId, {
    connectionType: TOOLS[toolId as ToolId].connectionType,
    status: isExpiring(tokenExpiry) ? 'token_expiring' : 'connected',
    tokenExpiry,
    config,
  })

async function runLocalTest(toolId: string): Promise<LocalTest | null> {
  const adapter = adapterFor(toolId)
  if (adapter) return testProgram(adapter)
  const connector = connectorFor(toolId)
  return connector ? testService(toolId, connector) : null
}

async function testProgram(adapter: ToolAdapter): Promise<LocalTest> {
  const env = await getShellEnv()
  const { latencyMs, ...local } = await timed(() => adapter.detect(env))
  const described = describe(local)
  const verified = described.ok ? await adapter.verify?.(local, env) : undefined
  const { mcp = null, config, ...outcome } = { ...described, latencyMs, ...verified }
  return {
    ...outcome,
    onlyHere: true,
    config: { ...(await adapter.configFor(local)), ...config },
    local,
    mcp,
    tokenExpiry: null,
  }
}

async function testService(toolId: string, connector: Connector): Promise<LocalTest> {
  const { status, tokenExpiry = null, onlyHere = false, ...outcome } = await connector.test()
  const config = { ...connector.configFor(status), ...(toolId === 'plovin_platform' && (await modelRow())) }
  return { ...outcome, onlyHere, config, local: null, mcp: status, tokenExpiry }
}

async function modelRow(): Promise<Record<string, string>> {
  const model = await effectiveModel()
  if (!model.ok) return {}
  return { model: model.data.chosen ? model.data.model : `${model.data.model} (automatic)` }
}
