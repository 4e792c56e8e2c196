// What the application answers itself: what it is, its documentation, a folder picker, and what the user has typed.

import { IpcChannels } from '../bridge/app'
import { handle } from '../bridge/handlers'
import { config } from '../config'
import { keepsSecrets } from '../sealed-file'
import { shell } from '../shell'
import { registerKeptTexts } from './kept-texts'

/**
 * Needs the shell to be set already: registering the kept texts asks for the user-data folder at
 * once.
 */
export function registerAppHandlers(): void {
  registerKeptTexts()
  handle(IpcChannels.appInfo, () => {
    const { name, version, shellVersion, runtimeVersion, isPackaged } = shell().app
    const { platform, arch } = process
    const { docsUrl: docs, changelogUrl, statusUrl, supportEmail } = config()
    // Without addresses of their own, the changelog and the status page lead to the documentation.
    // The support address has no such fallback.
    const links = { docs, changelog: changelogUrl ?? docs, status: statusUrl ?? docs, supportEmail }
    return { name, version, platform, arch, shellVersion, runtimeVersion, isPackaged, links }
  })
  handle(IpcChannels.openDocs, () => shell().system.openAddress(config().docsUrl))
  // Three answers: true when secrets outlive the application, "locked" when the key store is there
  // but closed, and false otherwise. Asking also writes the sign-ins that were waiting in memory,
  // so true can follow an earlier false.
  handle(IpcChannels.keepsSecrets, async () => {
    if (await keepsSecrets()) return true
    return shell().keyStore.isLocked() ? 'locked' : false
  })
  handle(IpcChannels.pickDirectory, from => shell().dialogs.chooseFolder({}, from))
}
