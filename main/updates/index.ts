// Updates of the application. At start-up this decides whether a new version stays in use, and it answers what the
// screens ask about updates. The release server is only asked once a window has opened.

import { handle, listen, onFirstRequest, push } from '../core/bridge/handlers'
import { UpdatesChannels } from '../core/bridge/updates'
import { config } from '../core/config'
import { fail, ok, type Result } from '../core/result'
import { shell } from '../core/shell'
import { installationFolder, loadUpdateConfig, type UpdateConfig } from './config'
import { asFailure, toError, UpdateFailure } from './failures'
import { sleep, type UpdateLog } from './http'
import type { OwnData } from './install/data'
import { readPreviousVersion } from './install/layout'
import {
  type BegunUpdate,
  isSwitching,
  keepVersion,
  type RunningVersion,
  returnFromUpdate,
} from './install/settle'
import type { UpdateService } from './service'
import { isNewerVersion } from './versions'

/** So long the window has to reload. */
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

function runningVersion(): RunningVersion {
  const { isPackaged, exePath, version, path } = shell().app
  return { root: isPackaged ? installationFolder(exePath) : null, version, userData: path('userData') }
}

/** Whether an update is just replacing the version that ran by another. Then this one shouldn't start. */
export const isBeingUpdated = (): boolean => isSwitching(shell().app.path('userData'))

/** Call this before anybody opens the user's data: after a failed update, the data from before comes back. */
export const beginUpdate = (data: OwnData): BegunUpdate => returnFromUpdate(runningVersion(), data)

/** What `beginUpdate` has found out, and what the application has opened since. */
export interface StartedUpdate extends BegunUpdate {
  data: OwnData
  /** Whether the data could be opened. */
  opened: Promise<boolean>
}

/** Call this once, at start-up. */
export function registerUpdates(update: StartedUpdate, settings: UpdateConfig = updateConfig()): void {
  judgeByFirstScreen(update)

  let creating: Promise<UpdateService> | null = null
  const service = () => {
    creating ??= createService(settings, update)
    return creating
  }
  onFirstRequest(() => {
    service()
      .then(updates => updates.start())
      .catch(error => log.error(`couldn't start: ${error.message}`))
  })

  handle(UpdatesChannels.snapshot, async () => (await service()).snapshot())
  handle(UpdatesChannels.check, async () => (await service()).check('manual'))
  handle(UpdatesChannels.download, () => asResult(async () => (await service()).download()))
  handle(UpdatesChannels.cancelDownload, async () => (await service()).cancelDownload())
  handle(UpdatesChannels.discardDownload, async () => (await service()).discardDownload())
  handle(UpdatesChannels.install, () => asResult(async () => (await service()).install()))
  handle(UpdatesChannels.versionBefore, previousVersion)
  handle(UpdatesChannels.goBack, () => asResult(goBack))
}

/**
 * This version stays in use when the window shows a screen. A
 * new one that shows an error in its place makes way again.
 */
function judgeByFirstScreen(update: StartedUpdate): void {
  let isSettled = false
  let failures = 0
  listen(UpdatesChannels.tellScreen, (window, showsScreen) => {
    if (isSettled) return
    if (showsScreen) {
      isSettled = true
      void update.opened.then(isOpen => isOpen && keepThisVersion(update))
      return
    }
    if (!update.isOnTrial) return

    failures++
    if (failures === 1) {
      // What the previous version has left in the window may have
      // caused the error. The window has forgotten that by now.
      void window.evaluate('location.reload()', RELOAD_MS).catch(() => {})
      return
    }
    // With this exit the previous version comes back, before anybody has worked with this one.
    shell().app.exit(1)
  })
}

/** The older version to which the user can go back. */
function previousVersion(): string | null {
  const { root, version } = runningVersion()
  const previous = root && readPreviousVersion(root)
  return previous && isNewerVersion(version, previous) ? previous : null
}

async function goBack(): Promise<void> {
  const { root, version, userData } = runningVersion()
  if (!root) throw new UpdateFailure('unavailable', 'A checkout goes back with git.')
  const install = await import('./install')
  if ((await install.goBack(root, version, userData)) === 'ready') shell().app.quit()
}

function keepThisVersion({ data, isOnTrial }: StartedUpdate): void {
  const running = runningVersion()
  try {
    if (running.root) keepVersion(running.root, running, data)
  } catch (error) {
    log.error(`couldn't make ${running.version} the one in use: ${(error as Error).message}`)
    // The previous version would come back anyway, and better now than in the middle of somebody's work.
    if (isOnTrial) shell().app.exit(1)
  }
}

/** What a request answers. A failure has all fields that the dialog for updates needs. */
async function asResult<T>(request: () => Promise<T>): Promise<Result<T>> {
  try {
    return ok(await request())
  } catch (thrown) {
    const { code, message, ...more } = toError(asFailure(thrown))
    return fail(code, message, more)
  }
}

/** Loads most of the updater's code, which isn't needed before a window is open. */
async function createService(settings: UpdateConfig, { failedVersion }: BegunUpdate): Promise<UpdateService> {
  const [{ UpdateService }, { fileStore }, { createReleaseSource }, { applyInstall, whyNotInstallable }] =
    await Promise.all([import('./service'), import('./state-file'), import('./sources'), import('./install')])

  const { app, power } = shell()
  const http = { fetch, sleep, log }
  const updates = new UpdateService({
    config: settings,
    source: createReleaseSource(settings, http),
    store: fileStore(settings.stateFile, log),
    http,
    whyNotInstallable: () => whyNotInstallable(settings.install.appPath),
    apply: plan => applyInstall(plan, app.path('userData')),
    failedVersion,
    quit: () => app.quit(),
  })

  updates.on('changed', snapshot => push(UpdatesChannels.changed, snapshot))
  power.on('resume', () => void updates.check('resume'))
  app.on('will-quit', () => updates.stop())
  return updates
}
