/** Installs a program with its second step and connects it: in one click, where nothing has to be chosen. */
import { toolName } from '../../common/tools'
import type { Result } from '../../main/core/result'

export async function installTool(toolId: string): Promise<Result<unknown>> {
  const { integrations } = window.plovin!
  let found = await integrations.localStatus(toolId)
  if (found.ok && found.data.state !== 'ready') {
    const { installers } = found.data
    const installer =
      installers.find(({ available, recommended }) => available && recommended) ??
      installers.find(({ available }) => available)
    if (!installer) {
      const reason = installers.find(({ note }) => note)?.note ?? 'Set it up in Integrations.'
      return failed(`${toolName(toolId)} can’t be installed by itself here: ${reason}`)
    }
    found = await integrations.install(toolId, installer.method)
  }
  const [step2] = found.ok ? found.data.signInModes : []
  if (found.ok && step2 && found.data.auth.state !== 'signed_in') {
    found = await integrations.signIn(toolId, step2.mode)
  }
  if (!found.ok) return found
  const tested = await integrations.testConnection(toolId)
  return tested.ok && !tested.data.ok ? failed(tested.data.message) : tested
}

const failed = (message: string) => ({ ok: false, error: { code: 'install_failed', message } }) as const
