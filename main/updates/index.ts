// New versions of the application, as the screens see and drive them. Only the channels are there before the window is:
// the server is asked once a window has shown that it works.

import { handle, listen, onFirstRequest, push } from '../core/bridge/handlers'
import { UpdatesChannels } from '../core/bridge/updates'
import { config } from '../core/config'
import { fail, ok, type Result } from '../core/result'
import { shell } from '../core/shell'
import { installationFolder, loadUpdateConfig, type UpdateConfig } from './config'
import { asFailure, toError, UpdateFailure } from './failures'
import { sleep, type UpdateLog } from './http'
import type { OwnData } from './install/data'
import { readBefore } from './install/layout'
import { type BegunUpdate, isChanging, keepVersion, type Running, returnFromUpdate } from './install/settle'
import type { UpdateService } from './service'
import { isNewerVersion } from './versions'

const RELOAD_MS = 5000

const log: UpdateLog = {
  info: message => console.info(`[plovin] updates: ${message}`),
  warn: message => console.warn(`[plovin] updates: ${message}`),
  error: message => console.error(`[plovin] updates: ${message}`),
}

function updateConfig(): UpdateConfig {
  const { version, isPackaged, exePath, path } = shell().app
  return loadUpdateConfig(process.env, {
    version,
    platform: process.platform,
    arch: process.arch,
    userDataDir: path('userData'),
    packaged: isPackaged,
    testMode: config().testMode,
    exePath,
  })
}

function running(): Running {
  const { isPackaged, exePath, version, path } = shell().app
  return { root: isPackaged ? installationFolder(exePath) : null, version, userData: path('userData') }
}

/** One version is just making way for another. */
export const isBeingUpdated = (): boolean => isChanging(shell().app.path('userData'))

/** Before anybody opens the user's data, which may have to come back first. */
export const beginUpdate = (data: OwnData): BegunUpdate => returnFromUpdate(running(), data)

export interface Start extends BegunUpdate {
  data: OwnData
  /** Whether the data could be opened. */
  opened: Promise<boolean>
}

/** Once, at start-up. */
export function registerUpdates(begun: Start, settings: UpdateConfig = updateConfig()): void {
  let made: Promise<UpdateService> | null = null
  const service = () => {
    made ??= makeService(settings, begun)
    return made
  }
  let judged = false
  let tries = 0
  listen(UpdatesChannels.tellScreen, (from, stands) => {
    if (judged) return
    if (stands) {
      judged = true
      return void begun.opened.then(isOpen => isOpen && keep(begun))
    }
    if (!begun.onTrial) return
    // What the version before has left in the window may have failed it. The window forgets that with the first failure.
    if (++tries === 1) return void from.evaluate('location.reload()', RELOAD_MS).catch(() => {})
    // The version before comes back, while nobody has worked with this one.
    shell().app.exit(1)
  })
  onFirstRequest(() => {
    service()
      .then(updates => updates.start())
      .catch(error => log.error(`couldn't start: ${error.message}`))
  })

  handle(UpdatesChannels.snapshot, async () => (await service()).snapshot())
  handle(UpdatesChannels.check, async () => (await service()).check('manual'))
  handle(UpdatesChannels.download, () => answer(async () => (await service()).download()))
  handle(UpdatesChannels.cancelDownload, async () => (await service()).cancelDownload())
  handle(UpdatesChannels.discardDownload, async () => (await service()).discardDownload())
  handle(UpdatesChannels.install, () => answer(async () => (await service()).install()))
  handle(UpdatesChannels.versionBefore, versionBefore)
  handle(UpdatesChannels.goBack, () => answer(goBack))
}

function versionBefore(): string | null {
  const { root, version } = running()
  const before = root && readBefore(root)
  return before && isNewerVersion(version, before) ? before : null
}

async function goBack(): Promise<void> {
  const { root, version, userData } = running()
  if (!root) throw new UpdateFailure('unavailable', 'A checkout goes back with git.')
  const install = await import('./install')
  if ((await install.goBack(root, version, userData)) === 'ready') shell().app.quit()
}

function keep({ data, onTrial }: Start): void {
  const now = running()
  try {
    if (now.root) keepVersion(now.root, now, data)
  } catch (error) {
    log.error(`couldn't make ${now.version} the one in use: ${(error as Error).message}`)
    // The version before comes back, and better now than in the middle of somebody's work.
    if (onTrial) shell().app.exit(1)
  }
}

/** What fails is told with all that the dialog needs to know of it. */
async function answer<T>(request: () => Promise<T>): Promise<Result<T>> {
  try {
    return ok(await request())
  } catch (thrown) {
    const { code, message, ...more } = toError(asFailure(thrown))
    return fail(code, message, more)
  }
}

async function makeService(settings: UpdateConfig, { notStarted }: BegunUpdate): Promise<UpdateService> {
  const [{ UpdateService }, { fileStore }, { createReleaseSource }, { applyInstall, whyNotInstallable }] =
    await Promise.all([import('./service'), import('./state-file'), import('./sources'), import('./install')])
  const { app, power } = shell()
  const http = { fetch, sleep, log }
  const updates = new UpdateService({
    config: settings,
    source: createReleaseSource(settings, http),
    store: fileStore(settings.stateFile, log),
    http,
    mayInstall: () => whyNotInstallable(settings.install.appPath),
    apply: plan => applyInstall(plan, app.path('userData')),
    notStarted,
    quit: () => app.quit(),
  })
  updates.on('changed', snapshot => push(UpdatesChannels.changed, snapshot))
  power.on('resume', () => void updates.check('resume'))
  app.on('will-quit', () => updates.stop())
  return updates
}
