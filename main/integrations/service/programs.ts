// Installs programs, signs in to them and tests them, while the user watches in the terminal panel.

import { getShellEnv, invalidateShellEnv } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import { laterAreas } from '../later-areas'
import { INSTALL_METHODS } from '../programs/installers'
import type {
  InstallMethod,
  ProbeResult,
  Step2,
  TerminalEvent,
  TerminalOperation,
  ToolAdapter,
  ToolContext,
  ToolStatus,
} from '../tool-adapter'
import { adapterFor } from '../tools'
import { isTrustedAuthUrl } from '../trusted-hosts'
import { describe } from './describe'
import { exclusive } from './lock'
import { unsupported } from './unsupported'
import { recordProbe } from './workspace-records'

export type Emit = (event: TerminalEvent) => void

/**
 * Detects without taking the tool's lock, so it also answers while an installation or a sign-in
 * runs.
 */
export async function localStatus(toolId: string): Promise<Result<ToolStatus>> {
  const adapter = adapterFor(toolId)
  return adapter ? ok(await adapter.detect(await getShellEnv())) : unsupported()
}

/**
 * Detects the tool before and after the installer runs. The installer's own success isn't enough:
 * only a program that is found 'ready' afterwards counts as installed.
 */
export async function install(toolId: string, method: string, emit: Emit): Promise<Result<ToolStatus>> {
  if (!isMethod(method)) return fail('validation_failed', 'Unknown install method.')
  return runOperation(toolId, 'install', emit, async (adapter, context) => {
    const current = await adapter.detect(context.env)
    const installer = current.installers.find(offer => offer.method === method)
    // A known method may still be missing from this tool's offers, which gives the general
    // message. One that is offered but unavailable gives its own note.
    if (!installer?.available) return fail('unavailable', installer?.note ?? 'Installer not available.')
    const outcome = await adapter.install(method, current, context)
    // The installer may have added a folder to PATH, so the environment has to be read anew.
    invalidateShellEnv()
    // This comes after the environment is dropped, because an installer that failed halfway may
    // have changed PATH as well.
    if (!outcome.ok) return fail('install_failed', outcome.message)
    // `context.env` was read before the installation and would lack a new folder in PATH, so a
    // fresh one is needed here.
    const status = await adapter.detect(await getShellEnv())
    if (status.state === 'ready') return ok(status)
    return fail('install_failed', 'The installer finished, but Plovin still can’t start the CLI.')
  })
}

const isMethod = (method: string): method is InstallMethod => INSTALL_METHODS.some(each => each === method)

const STILL_MISSING: Record<Step2, string> = {
  sign_in: 'The CLI still reports it is not signed in.',
  agents: 'The commands still aren’t installed where they’re needed.',
  browser: 'Playwright still can’t find a browser to drive.',
  account: 'The CLI still reports it is not signed in.',
  provider: 'The provider still isn’t ready.',
}

export const signIn = (toolId: string, mode: string, emit: Emit): Promise<Result<ToolStatus>> =>
  runOperation(toolId, 'sign_in', emit, async (adapter, context) => {
    const current = await adapter.detect(context.env)
    if (current.state !== 'ready') return fail('not_installed', 'Install the CLI before signing in.')
    // The mode is a plain string from the screen, so it has to be one that this detection has just
    // offered.
    if (!current.signInModes.some(offered => offered.mode === mode)) {
      return fail('validation_failed', 'Unknown sign-in mode.')
    }
    // The address is opened only if the adapter wants that for this mode and the address passes
    // the host check. When opening fails, the sign-in still goes on.
    const outcome = await adapter.signIn(mode, current, context, url => {
      if (adapter.opensBrowserFor?.(mode) && isTrustedAuthUrl(adapter, url)) {
        shell()
          .system.openAddress(url, { secret: true })
          .catch(() => {})
      }
    })
    if (!outcome.ok) return fail('sign_in_failed', outcome.message)
    const status = await adapter.detect(context.env)
    // A command that ended well may have left the user signed out, so the new detection decides,
    // and `step2` picks the message.
    if (status.auth.state !== 'signed_in') return fail('sign_in_failed', STILL_MISSING[status.step2])
    // Agents that were at their usage limit or signed out are tried again from now on.
    laterAreas().worksAgain(toolId)
    return ok(status)
  })

export const runProbe = (toolId: string, emit: Emit): Promise<Result<ProbeResult>> =>
  runOperation(toolId, 'probe', emit, async (adapter, context) => {
    const current = await adapter.detect(context.env)
    const described = describe(current)
    if (!described.ok) return fail('not_ready', described.message)
    const result = await adapter.probe(current, context)
    // Has to come before the recording, or a test that the user has canceled would be noted down
    // as a result of the tool.
    if (context.signal.aborted) return fail('canceled', result.message)
    if (result.ok) laterAreas().worksAgain(toolId)
    const message = `${current.probeLabel}: ${result.message}`
    await recordProbe(toolId, { ok: result.ok, latencyMs: result.durationMs, message })
    // A failed probe that got a reply is still answered as a success, with `ok` false in its data,
    // so the reply reaches the caller. Without a reply it becomes 'probe_failed'.
    return result.ok || result.reply ? ok(result) : fail('probe_failed', result.message)
  })

/**
 * The frame that install, sign-in and probe share: it finds the adapter, takes the tool's lock and
 * builds the context. An error thrown by the work comes back from `exclusive` as a failure.
 */
async function runOperation<T>(
  toolId: string,
  op: TerminalOperation,
  emit: Emit,
  work: (adapter: ToolAdapter, context: ToolContext) => Promise<Result<T>>,
): Promise<Result<T>> {
  const adapter = adapterFor(toolId)
  if (!adapter) return unsupported()
  // The environment is read once the lock is held. An operation that had to wait for a canceled
  // installation thus gets the one read after it.
  return exclusive(toolId, async turn =>
    work(adapter, {
      ...turn,
      env: await getShellEnv(),
      // The id and the operation come last, so a step can't replace them.
      emit: step => emit({ ...step, toolId, op }),
    }),
  )
}
