// Puts a verified installer in the place of what runs. On Linux nothing that anybody runs from is replaced: the new
// version stands beside the old one, and counts only once its first screen stands.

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
import { isInstallation, readBefore, readCurrent } from './layout'
import { isChanging } from './settle'
import { forgetUnfinished, unfinishedFile, writeUnfinished } from './unfinished'
import { mayWrite, unpack } from './unpack'

type Outcome = 'ready' | 'kept'

/** "kept": the user goes on with this version. */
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
    return whenFree(() => startDetached(plan.artifactPath, nsisArgs(dirname(target)), true))
  }
  const system = family === 'mac' ? 'macOS' : 'Linux'
  if (kind === 'exe') throw installFailed(`${system} can’t install a .exe.`)
  if (family === 'mac') {
    const message =
      kind === 'appimage'
        ? 'macOS can’t install an AppImage.'
        : `Open ${plan.fileName} yourself to install it.`
    throw installFailed(message)
  }
  if (kind === 'dmg') throw installFailed('Linux can’t install a disk image.')
  if (kind !== 'zip') throw installFailed(`Linux can’t install a .${kind}.`)
  return installBeside(target, plan, userData)
}

/** Says why before anything is downloaded. */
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
  const from = plan.fromVersion
  const current = readCurrent(root)
  // Another user of the installation may have been quicker, and runs from what is there.
  const isThere = current !== null && isNewerVersion(current, from) && !isNewerVersion(plan.version, current)
  if (!isThere) await unpack(root, plan)
  return change(root, from, isThere ? current : plan.version, userData)
}

/** Like any change: if the version before doesn't start, because it can't read the data, say, this one is back. */
export async function goBack(root: string, from: string, userData: string): Promise<Outcome> {
  const problem = await whyNotInstallable(root)
  if (problem) throw problem
  const before = readBefore(root)
  if (!before) throw new UpdateFailure('unavailable', 'There is no version before this one any more.')
  return change(root, from, before, userData)
}

let changing: Promise<Outcome> | null = null

/** Once, however often it is asked for: of two changes each would end what the other starts. */
function change(root: string, from: string, to: string, userData: string): Promise<Outcome> {
  changing ??= whenFree(async () => {
    // The application is still on its way out for the one before.
    if (isChanging(userData)) return
    const update = { root, from, to, startedAt: new Date().toISOString() }
    writeUnfinished(userData, update)
    const script = join(root, from, 'switch.mjs')
    const facts = [root, from, to, String(process.pid), unfinishedFile(userData)]
    const switcher = await startDetached(process.execPath, [script, ...facts]).catch(error => {
      forgetUnfinished(userData)
      throw error
    })
    try {
      writeUnfinished(userData, { ...update, switcher })
    } catch {
      // On a disk that is full by now, what was written before does.
    }
  }).finally(() => {
    changing = null
  })
  return changing
}

/** The question comes first: an installer that has begun can't be called back. */
async function whenFree(begin: () => Promise<unknown>): Promise<Outcome> {
  const { windows } = shell()
  if ((await askToQuit(windows.focused() ?? windows.all()[0] ?? null)) === 'kept') return 'kept'
  await begin()
  return 'ready'
}

export const nsisArgs = (folder: string): string[] => ['/S', '--updated', '--force-run', `/D=${folder}`]

/** Gives its number. */
function startDetached(program: string, args: string[], verbatim = false): Promise<number> {
  const env = { ...process.env, ...ownSecrets() }
  const child = spawn(program, args, {
    env,
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
  })
  return new Promise((resolve, reject) => {
    child.on('error', error => reject(installFailed(error.message)))
    child.on('spawn', () => {
      child.unref()
      resolve(child.pid!)
    })
  })
}
