// Installs a verified update. On Linux no file of the version that runs is replaced: the new version is unpacked
// beside it, and becomes the one in use once its window shows a screen.

import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { dirname } from 'node:path/win32'
import { osFamily } from '../../core/platform'
import { ownSecrets } from '../../core/process'
import { shell } from '../../core/shell'
import { askToQuit } from '../../core/work-guard'
import { installFailed, UpdateFailure } from '../failures'
import type { InstallPlan } from '../releases'
import { isNewerVersion } from '../versions'
import { isInstallation, readCurrentVersion, readPreviousVersion } from './layout'
import { isSwitching } from './settle'
import { forgetUnfinished, unfinishedFile, writeUnfinished } from './unfinished'
import { mayWrite, unpack } from './unpack'

type Outcome = 'ready' | 'kept'

/**
 * Makes everything ready for the new version, so that only this
 * one has to end. "kept": the user goes on with this version.
 */
export async function applyInstall(
  plan: InstallPlan,
  userData: string,
  platform: string = process.platform,
): Promise<Outcome> {
  const { targetAppPath: target, kind } = plan
  if (!target) {
    const message = 'A development build can’t be replaced. Install the packaged app to update in place.'
    throw new UpdateFailure('unavailable', message)
  }
  const family = osFamily(platform)
  if (family === 'windows') {
    if (kind !== 'exe') throw installFailed(`Windows expects the NSIS installer, not a .${kind}.`)
    const args = nsisArgs(dirname(target))
    return onceUserAgrees(() => startDetached(plan.artifactPath, args, { verbatimArguments: true }))
  }
  if (family === 'mac') {
    if (kind === 'exe') throw installFailed('macOS can’t install a .exe.')
    if (kind === 'appimage') throw installFailed('macOS can’t install an AppImage.')
    throw installFailed(`Open ${plan.fileName} yourself to install it.`)
  }
  if (kind === 'exe') throw installFailed('Linux can’t install a .exe.')
  if (kind === 'dmg') throw installFailed('Linux can’t install a disk image.')
  if (kind !== 'zip') throw installFailed(`Linux can’t install a .${kind}.`)
  return installBeside(target, plan, userData)
}

/** Why the installation at `target` can't be updated, so that nothing is downloaded in vain. Null: it can. */
export async function whyNotInstallable(target: string | null): Promise<UpdateFailure | null> {
  if (!target || osFamily(process.platform) !== 'linux') return null
  if (!isInstallation(target)) {
    return new UpdateFailure('unavailable', `${target} isn’t an installation that can be updated.`)
  }
  if (await mayWrite(target)) return null
  const message = `You may not change ${target}, where Plovin is installed. Ask whoever installed it for the update.`
  return new UpdateFailure('unavailable', message)
}

async function installBeside(root: string, plan: InstallPlan, userData: string): Promise<Outcome> {
  const problem = await whyNotInstallable(root)
  if (problem) throw problem

  // Another user of this installation may have updated it already.
  // Then they may run that version, and it isn't unpacked again.
  const from = plan.fromVersion
  const current = readCurrentVersion(root)
  const isUpdated = isNewerVersion(current, from) && !isNewerVersion(plan.version, current)
  if (current !== null && isUpdated) return switchVersion(root, from, current, userData)

  await unpack(root, plan)
  return switchVersion(root, from, plan.version, userData)
}

/**
 * Goes back to the version before the last update. If that doesn't
 * start, as when it can't read the data, `from` comes back.
 */
export async function goBack(root: string, from: string, userData: string): Promise<Outcome> {
  const problem = await whyNotInstallable(root)
  if (problem) throw problem
  const previous = readPreviousVersion(root)
  if (!previous) throw new UpdateFailure('unavailable', 'There is no version before this one any more.')
  return switchVersion(root, from, previous, userData)
}

let switching: Promise<Outcome> | null = null

/**
 * Starts switch.mjs, which waits for this version's end and then starts the other. It runs only once, however often
 * this is called: of two such processes, each would end what the other has started.
 */
function switchVersion(root: string, from: string, to: string, userData: string): Promise<Outcome> {
  switching ??= onceUserAgrees(async () => {
    // An earlier one still waits for this application to end.
    if (isSwitching(userData)) return

    const update = { root, from, to, startedAt: new Date().toISOString() }
    writeUnfinished(userData, update)
    const script = join(root, from, 'switch.mjs')
    const args = [script, root, from, to, String(process.pid), unfinishedFile(userData)]
    const switcher = await startDetached(process.execPath, args).catch(error => {
      forgetUnfinished(userData)
      throw error
    })
    try {
      writeUnfinished(userData, { ...update, switcher })
    } catch {
      // The disk may be full by now. The update also works with the note from before.
    }
  }).finally(() => {
    switching = null
  })
  return switching
}

/**
 * Asks first whether the application may end while there is work in it: an installer that has begun can't be stopped.
 */
async function onceUserAgrees(begin: () => Promise<unknown>): Promise<Outcome> {
  const { windows } = shell()
  if ((await askToQuit(windows.focused() ?? windows.all()[0] ?? null)) === 'kept') return 'kept'
  await begin()
  return 'ready'
}

export const nsisArgs = (folder: string): string[] => ['/S', '--updated', '--force-run', `/D=${folder}`]

/**
 * Starts a program that outlives this one, and answers its process id. With `verbatimArguments`, Windows gets the
 * arguments without added quotes: the installer doesn't understand them.
 */
function startDetached(
  program: string,
  args: string[],
  { verbatimArguments = false }: { verbatimArguments?: boolean } = {},
): Promise<number> {
  const env = { ...process.env, ...ownSecrets() }
  const child = spawn(program, args, {
    env,
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
    windowsVerbatimArguments: verbatimArguments,
  })
  return new Promise((resolve, reject) => {
    child.on('error', error => reject(installFailed(error.message)))
    child.on('spawn', () => {
      child.unref()
      resolve(child.pid!)
    })
  })
}
