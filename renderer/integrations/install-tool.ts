/** Sets up a program in one click: installs it, signs it in or takes another second step, and connects it. */
import { toolName } from '../../common/tools'
import type { Result } from '../../main/core/result'
import type { InstallerOffer } from '../../main/integrations/tool-adapter'

/**
 * Each step overwrites `status`, and the later steps run only while it is ok, so the first refusal
 * reaches the caller unchanged. A program that is already ready and signed in goes straight to the
 * test.
 */
export async function installTool(toolId: string): Promise<Result<unknown>> {
  const { integrations } = window.plovin!
  let status = await integrations.localStatus(toolId)

  if (status.ok && status.data.state !== 'ready') {
    const { installers } = status.data
    const installer = bestInstaller(installers)
    if (!installer) {
      const reason = installers.find(({ note }) => note)?.note ?? 'Set it up in Integrations.'
      return installFailure(`${toolName(toolId)} can’t be installed by itself here: ${reason}`)
    }
    status = await integrations.install(toolId, installer.method)
  }

  const [secondStep] = status.ok ? status.data.signInModes : []
  // The modes come from the newest status, so a program installed just above is signed in too.
  // Only the first mode is tried.
  if (status.ok && secondStep && status.data.auth.state !== 'signed_in') {
    status = await integrations.signIn(toolId, secondStep.mode)
  }
  if (!status.ok) return status

  // The test also connects the tool for the workspace.
  const test = await integrations.testConnection(toolId)
  // A call that got through can still carry a failed test; both become `ok: false` for the caller.
  return test.ok && !test.data.ok ? installFailure(test.data.message) : test
}

function bestInstaller(installers: readonly InstallerOffer[]): InstallerOffer | undefined {
  const available = installers.filter(installer => installer.available)
  // Without a recommended installer among the available ones, list order decides; an empty list
  // gives undefined.
  return available.find(({ recommended }) => recommended) ?? available[0]
}

const installFailure = (message: string) =>
  ({ ok: false, error: { code: 'install_failed', message } }) as const
