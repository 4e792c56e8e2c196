// Tests a tool from this computer, and notes the result down in the workspace: a success always, and a failure if it holds for everybody
// there. Stages only start with tools that work.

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
import { get, patchRecord, putRecord, recordCheck } from './workspace-records'

const EXPIRING_DAYS = 7
const DAY_MS = 86_400_000

export const isExpiring = (expiry: string | null, now = Date.now()): boolean =>
  expiry !== null && Date.parse(expiry) - now <= EXPIRING_DAYS * DAY_MS

interface LocalTest extends Outcome {
  latencyMs: number
  /** True when a failure only concerns this computer or this user, so that colleagues can go on with the tool. */
  onlyHere: boolean
  /** The rows of the tool's card, by their labels. */
  config: Record<string, string>
  local: ToolStatus | null
  mcp: ConnectorStatus | null
  tokenExpiry: string | null
}

/**
 * Answers a test that has failed as well, with `ok` false in its data. `mirrorError` says why the workspace doesn't have the result.
 */
export async function testConnection(toolId: string): Promise<Result<ConnectionTestResult>> {
  const [recordBefore, localTest] = await Promise.all([get(toolId), runLocalTest(toolId)])
  if (!localTest) return unsupported()
  const { ok: passed, message, latencyMs, local, mcp } = localTest
  const record = await get(toolId)

  const problems = record.ok || record.error.code === 'not_found' ? [] : [record.error.message]
  let integration = record.ok ? record.data : null
  // Whether the workspace still uses the tool, now that the test is over.
  const registered = isInUse(record)

  // A tool that somebody has disconnected during the test stays disconnected.
  if (isInUse(recordBefore) && record.ok && !registered) {
    const notice = `${toolName(toolId)} was disconnected meanwhile.`
    return ok({ ok: false, message: notice, latencyMs, local, mcp, integration, mirrorError: null })
  }

  const noteProblem = (answer: Result<unknown>) => {
    if (!answer.ok) problems.push(answer.error.message)
  }

  // A tool that is noted down as "unreachable" holds back the stages of the whole workspace, so the failure has to be everybody's.
  const isOnlyOurProblem =
    localTest.onlyHere || usesAnotherServer(localTest.config, integration?.config ?? {})
  if (passed || (registered && !isOnlyOurProblem)) {
    noteProblem(await recordCheck(toolId, { ok: passed, latencyMs, message }))
    const written = passed
      ? await writeRecord(toolId, localTest)
      : await patchRecord(toolId, { status: 'unreachable' })
    noteProblem(written)
    if (written.ok) integration = written.data
  }
  return ok({ ok: passed, message, latencyMs, local, mcp, integration, mirrorError: problems[0] ?? null })
}

const isInUse = (record: Result<IntegrationRecord>): boolean =>
  record.ok && record.data.status !== 'disconnected'

/** Whether the workspace uses another server of the same kind than this computer, because a colleague has connected it. */
const usesAnotherServer = (here: Record<string, string>, inWorkspace: Record<string, string>): boolean =>
  ['instance', 'url'].some(row => here[row] && inWorkspace[row] && here[row] !== inWorkspace[row])

const writeRecord = (toolId: string, { tokenExpiry, config }: LocalTest) =>
  putRecord(toolId, {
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
  // Where a tool has a further test of its own, that has the last word.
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
