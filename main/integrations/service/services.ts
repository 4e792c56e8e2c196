// The screens' operations on services, as authorizing this application, changing the settings, renewing the token or disconnecting.

import type { ConnectorStatus, SlackChannel } from '../../../common/connections'
import { isTool, TOOLS, type Tool } from '../../../common/tools'
import { getShellEnv, invalidateShellEnv } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { call } from '../../session'
import type { ConnectionTestResult } from '../answers'
import { type Connector, connectorFor } from '../connector'
import { laterAreas } from '../later-areas'
import type { TerminalStep } from '../tool-adapter'
import { testConnection } from './connection-test'
import { cancel, exclusive } from './lock'
import type { Emit } from './programs'
import { unsupported } from './unsupported'
import { recordPath, recordUse } from './workspace-records'

export async function mcpStatus(toolId: string): Promise<Result<ConnectorStatus>> {
  const connector = connectorFor(toolId)
  return connector ? ok(await statusOf(connector)) : unsupported()
}

async function statusOf(connector: Connector): Promise<ConnectorStatus> {
  const { latencyMs, ...status } = await connector.status()
  return status
}

export async function mcpAuthorize(toolId: string, emit: Emit): Promise<Result<ConnectorStatus>> {
  const connector = connectorFor(toolId)
  if (!connector?.authorize) return unsupported()
  const show = (step: TerminalStep) => emit({ ...step, toolId, op: 'sign_in' })
  return exclusive(toolId, async ({ signal }) => {
    show({ type: 'command', command: connector.authorizeCommand ?? 'authorize' })
    const outcome = await connector.authorize!(signal, (url, code) =>
      show({ type: 'prompt', url, code, input: false }),
    )
    show({ type: 'exit', code: outcome.ok ? 0 : null, ok: outcome.ok })
    if (!outcome.ok) return fail(signal.aborted ? 'canceled' : 'authorize_failed', outcome.message)
    return ok(await statusOf(connector))
  })
}

export async function mcpConfigure(toolId: string, input: unknown): Promise<Result<ConnectorStatus>> {
  const connector = connectorFor(toolId)
  if (!connector?.configure) return unsupported()
  return exclusive(toolId, async ({ signal }) => {
    const configured = await connector.configure!(input, signal)
    if (!configured.ok) {
      return fail(signal.aborted ? 'canceled' : 'configure_failed', configured.error.message)
    }
    const { latencyMs, ...status } = configured.data
    return ok(status)
  })
}

export async function mcpInstallServer(toolId: string, emit: Emit): Promise<Result<ConnectorStatus>> {
  const connector = connectorFor(toolId)
  if (!connector?.installServer) return unsupported()
  return exclusive(toolId, async ({ signal }) => {
    const outcome = await connector.installServer!({
      env: await getShellEnv(),
      signal,
      emit: step => emit({ ...step, toolId, op: 'install' }),
      // An installation asks for nothing, so the user needn't be able to type into it.
      setInput: () => {},
    })
    if (!outcome.ok) return fail(signal.aborted ? 'canceled' : 'install_failed', outcome.message)
    invalidateShellEnv()
    return ok(await statusOf(connector))
  })
}

export async function mcpOpenApp(toolId: string): Promise<Result<null>> {
  const connector = connectorFor(toolId)
  if (!connector?.openApp) return unsupported()
  const outcome = await connector.openApp()
  return outcome.ok ? ok(null) : fail('open_failed', outcome.message)
}

export async function rotateToken(toolId: string): Promise<Result<ConnectionTestResult>> {
  const connector = connectorFor(toolId)
  if (!connector?.rotate) {
    const { service }: Partial<Tool> = isTool(toolId) ? TOOLS[toolId] : {}
    return fail('unsupported', service?.noRotation ?? 'Plovin has no token of this tool to rotate.')
  }
  const rotated = await exclusive(toolId, async () => {
    const outcome = await connector.rotate!()
    return outcome.ok ? ok(null) : fail('rotate_failed', outcome.message)
  })
  return rotated.ok ? testConnection(toolId) : rotated
}

/**
 * Disconnects the tool from the workspace. Only when the workspace has agreed, the access on this computer is removed as well. With
 * `onlyHere` it is removed alone: everybody may take back their own access, whatever their role. Answers a sentence when the user
 * still has to do something elsewhere.
 */
export async function disconnect(toolId: string, onlyHere = false): Promise<Result<string | null>> {
  const deleted = onlyHere ? ok(null) : await call('DELETE', recordPath(toolId))
  if (!deleted.ok && deleted.error.code !== 'not_found') return deleted
  const connector = connectorFor(toolId)
  if (!connector?.forget) return ok(null)
  // Settings that are just being checked would be stored after this.
  cancel(toolId)
  return exclusive(toolId, async () => ok((await connector.forget!()) || null))
}

export const slackChannels = (): Promise<Result<SlackChannel[]>> =>
  exclusive('slack', async ({ signal }) =>
    withFailureCode(
      'list_failed',
      signal,
      await laterAreas().slackChannels(signal),
      'Couldn’t list the channels.',
    ),
  )

export const slackSendTest = (): Promise<Result<{ channel: string }>> =>
  exclusive('slack', async ({ signal }) => {
    const sent = await laterAreas().slackSendTest(signal)
    if (sent.ok) await recordUse('slack', { ok: true }, { force: true })
    return withFailureCode('send_failed', signal, sent, 'Couldn’t post to Slack.')
  })

/** Gives a failure the code that the screens know it by: "canceled" when the user has canceled, else `code`. */
const withFailureCode = <T>(
  code: string,
  signal: AbortSignal,
  result: Result<T>,
  otherwise: string,
): Result<T> =>
  result.ok ? result : fail(signal.aborted ? 'canceled' : code, result.error.message || otherwise)
