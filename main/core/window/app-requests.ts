// The three requests that the application answers itself: what it is, its documentation, and a folder picker.

import { IpcChannels } from '../bridge/app'
import { handle } from '../bridge/handlers'
import { config } from '../config'
import { shell } from '../shell'

export interface AppInfo {
  name: string
  version: string
  platform: NodeJS.Platform
  arch: string
  shellVersion: string
  runtimeVersion: string
  isPackaged: boolean
}

export function registerAppHandlers(): void {
  handle(IpcChannels.appInfo, () => {
    const { name, version, shellVersion, runtimeVersion, isPackaged } = shell().app
    const { platform, arch } = process
    return { name, version, platform, arch, shellVersion, runtimeVersion, isPackaged }
  })
  handle(IpcChannels.openDocs, () => shell().system.openAddress(config().docsUrl))
  handle(IpcChannels.pickDirectory, from => shell().dialogs.chooseFolder({}, from))
}
