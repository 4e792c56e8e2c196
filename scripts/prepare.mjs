// Brings what a fresh clone lacks, so that `npm start` and `npm test` need no command before them.
// Plain JavaScript on Node.js alone: it runs before anything is installed.

import './node-version.mjs'
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  accessSync,
  constants,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { flushSync } from '../common/node/flush.mjs'
import { gitTooOld } from '../common/node/git-version.mjs'
import { moveSync } from '../common/node/move.mjs'
import { isProgram } from '../main/shell/browser/places.mjs'
import { findBrowser } from './browser.mjs'

export const root = join(import.meta.dirname, '..')

const BUILT_FROM = [
  'main',
  'renderer',
  'services',
  'common',
  'vask',
  'bridge-tool',
  'vite.config.ts',
  'tsconfig.json',
  'package-lock.json',
  // Its version is what the application says of itself.
  'package.json',
]
/**
 * No installation takes longer. An older mark of one is from a start that was killed, and its process id may belong to
 * another program by now.
 */
const INSTALLS_AT_MOST_MS = 15 * 60_000
/** An application that still runs loads files from its own build, so the newest few stay. */
const BUILDS_KEPT = 3

/** In bytes: the packages and the first build. */
const FIRST_START_TAKES = 500e6
const DISK_FULL =
  `The disk is too full. The first start takes 0.5 GB in ${root}, and npm keeps up to 0.3 GB in your home folder.\n` +
  'Make room, and start again.'

/** Runs a program to its end. The `status` is null when it was killed or couldn't be started. */
function runToEnd(program, args, { env = process.env, stdio = 'inherit' } = {}) {
  // npm is a batch file on Windows, which only the command interpreter starts.
  const shell = process.platform === 'win32' && program === 'npm'
  return spawnSync(program, args, { cwd: root, stdio, env, shell, encoding: 'utf8', maxBuffer: 64e6 })
}

/** Runs a program to its end, and answers whether it succeeded. */
const run = (program, args, options) => runToEnd(program, args, options).status === 0

/**
 * Runs a program that writes much, and shows at its end what went wrong. On a full disk that would be thousands of lines,
 * and npm may still end as if it had written all files: so only `isDiskFull` tells.
 */
function runWriting(program, args, { env } = {}) {
  const { status, stderr } = runToEnd(program, args, { env, stdio: ['inherit', 'inherit', 'pipe'] })
  const isDiskFull = Boolean(stderr?.includes('ENOSPC'))
  if (stderr && !isDiskFull) process.stderr.write(stderr)
  return { status, isDiskFull }
}

function stop(message) {
  console.error(message)
  process.exit(1)
}

/** Comes before npm and the build, which would fail over such a folder and blame other things. */
function stopUnlessWritable(...folders) {
  for (const folder of folders.filter(existsSync)) {
    try {
      accessSync(folder, constants.W_OK)
    } catch {
      stop(
        `You may not write to ${folder}, where Plovin Arbenza keeps what it is built from.\n` +
          'Start it once as the owner of that folder, or from a copy of your own.',
      )
    }
  }
}

function hasRoomForFirstStart() {
  const { bavail, bsize } = statfsSync(root)
  return bavail * bsize >= FIRST_START_TAKES
}

/** Does some work, and ends the start with a sentence when the disk is full. */
function stopOnFullDisk(work) {
  try {
    return work()
  } catch (error) {
    if (error.code === 'ENOSPC') stop(DISK_FULL)
    throw error
  }
}

/** Ends the start on a system for which a library that can't be done without has no program. */
export function stopOnUnsupportedSystem() {
  if (process.platform === 'win32' && process.arch === 'arm64') {
    stop(
      'The database that Plovin Arbenza keeps its data in doesn’t run on Node.js for ARM64 under Windows.\n' +
        'Install Node.js for x64 from https://nodejs.org, which runs on this computer too, and start again.',
    )
  }
}

/**
 * Waits until no other start installs: two at a time would empty node_modules for each other. Answers a function that
 * lets the next one begin.
 */
function waitForTurnToInstall() {
  const turnFile = join(root, 'dist', '.installing')
  mkdirSync(join(root, 'dist'), { recursive: true })

  let isWaitAnnounced = false
  while (true) {
    try {
      // It fails when the file is there already.
      writeFileSync(turnFile, `${process.pid}`, { flag: 'wx' })
      return () => rmSync(turnFile, { force: true })
    } catch (error) {
      if (error.code !== 'EEXIST') {
        // On a full disk there is now an empty file: the next start would wait for nobody.
        rmSync(turnFile, { force: true })
        throw error
      }
    }

    if (!isTurnInUse(turnFile)) {
      rmSync(turnFile, { force: true })
      continue
    }
    if (!isWaitAnnounced) console.log('Another start is installing them already. This one waits for it.')
    isWaitAnnounced = true
    sleepSync(300)
  }
}

function sleepSync(ms) {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}

/** Whether the start that has written this file still runs. One that was killed leaves its file behind. */
function isTurnInUse(turnFile) {
  try {
    const longestMs = Math.min(uptime() * 1000, INSTALLS_AT_MOST_MS)
    if (Date.now() - statSync(turnFile).mtimeMs > longestMs) return false
    const pid = Number(readFileSync(turnFile, 'utf8'))
    // An empty file is just being written.
    return !pid || (pid !== process.pid && process.kill(pid, 0))
  } catch (error) {
    // ESRCH says that there is no such process. Otherwise it is another user's, or the file has just been removed.
    return error.code !== 'ESRCH'
  }
}

/** Installs the packages of package-lock.json, unless exactly these are installed already. */
export function ensureDependencies() {
  stopOnUnsupportedSystem()
  stopOnFullDisk(installMissingPackages)
}

function installMissingPackages() {
  const lockHash = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  const installedHashFile = join(root, 'node_modules', '.installed')
  const isInstalled = () =>
    existsSync(installedHashFile) && readFileSync(installedHashFile, 'utf8') === lockHash
  if (isInstalled()) return

  stopUnlessWritable(root, join(root, 'node_modules'), join(root, 'dist'))
  if (!existsSync(join(root, 'node_modules')) && !hasRoomForFirstStart()) stop(DISK_FULL)
  console.log('Installing what Plovin Arbenza is built from …')
  const endTurn = waitForTurnToInstall()
  // The start that this one has waited for may have installed them.
  if (isInstalled()) return endTurn()

  warnWhenRegistryIsSilent()
  const problem = runNpmInstall()
  if (problem) {
    endTurn()
    stop(problem)
  }
  flushSync(join(root, 'node_modules'))
  writeFileSync(installedHashFile, lockHash)
  endTurn()
}

/** Without an answer, npm asks for hundreds of packages again and again before it says a word. */
function warnWhenRegistryIsSilent() {
  const askForOne = ['view', 'typescript', 'version', '--fetch-retries=0', '--fetch-timeout=10000']
  if (run('npm', askForOne, { stdio: 'ignore' })) return
  console.log('The package registry doesn’t answer. Are you online? npm goes on trying for some minutes.')
}

/**
 * Answers null, or what went wrong.
 *
 * npm keeps a list of what it has installed. While the list is there, npm takes every package folder for complete, even
 * one that a killed installation has left half empty. So the list is away meanwhile: after a kill it is missing, and the
 * next start installs everything anew.
 */
function runNpmInstall() {
  const npmListFile = join(root, 'node_modules', '.package-lock.json')
  const npmList = existsSync(npmListFile) ? readFileSync(npmListFile) : null
  rmSync(npmListFile, { force: true })

  // `npm ci` empties the folder first, which would break whatever runs from it.
  const command = npmList ? ['install', '--no-save'] : ['ci']
  const { status, isDiskFull } = runWriting('npm', [...command, '--no-progress'])
  if (isDiskFull) {
    // An application that still runs may need the packages that were there before. Half of new ones help nobody.
    rmSync(npmList ? npmListFile : join(root, 'node_modules'), { recursive: true, force: true })
    return DISK_FULL
  }

  // npm undoes its work when it fails by itself, but not when it is killed: then the status is null.
  const hasFailedByItself = Boolean(status)
  if (npmList && hasFailedByItself) writeFileSync(npmListFile, npmList)
  return status === 0 ? null : 'The packages could not be installed. npm says why above. Are you online?'
}

/** Whether Debian packages can be installed here without anybody's password. */
export const isDebianRoot = () =>
  process.platform === 'linux' && process.getuid() === 0 && existsSync('/usr/bin/apt-get')

/** Null until it has been asked. */
let isDebianMirrorReachable = null

/**
 * Fetches the lists of Debian packages, and answers whether that worked. It is tried once for the whole run: apt would
 * wait again for each package.
 */
export function reachDebianMirror() {
  if (isDebianMirrorReachable !== null) return isDebianMirrorReachable
  const env = { ...process.env, LC_ALL: 'C', RES_OPTIONS: 'timeout:3 attempts:1' }
  let problem = ''
  // A second time with more patience: one bad moment must not cost all the tests that need a package.
  for (const seconds of [10, 30]) {
    const args = ['update', '-q', '-o', 'Acquire::Retries=0', '-o', `Acquire::http::Timeout=${seconds}`]
    const { stdout, stderr } = spawnSync('apt-get', args, { env, encoding: 'utf8' })
    // One source of several that is gone is no reason to do without the others.
    isDebianMirrorReachable = /^(?:Hit|Get):/m.test(stdout)
    if (isDebianMirrorReachable) return true
    problem = stderr.split('\n')[0]
  }
  console.log(`No Debian package can be had now. ${problem}`)
  return false
}

/** Installs Debian packages where that needs nobody's password, and answers whether they are there now. */
export function installDebianPackages(...names) {
  if (!isDebianRoot() || isDebianMirrorReachable === false) return false
  console.log(`Installing ${names.join(', ')} …`)
  if (!reachDebianMirror()) return false
  return run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...names], {
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  })
}

/** Ends the start where there is no git that will do, and none can be installed. */
export function ensureGit() {
  const findProblem = () => {
    const { status, stdout } = spawnSync('git', ['--version'], { encoding: 'utf8' })
    if (status === 0) return gitTooOld(stdout)
    return 'Plovin Arbenza keeps your products in git repositories, and git was not found.'
  }
  if (!findProblem()) return
  installDebianPackages('git')
  const remainingProblem = findProblem()
  if (!remainingProblem) return
  stop(
    `${remainingProblem}\nInstall it from https://git-scm.com or with your system’s packages, and start again.`,
  )
}

/** Ends the start where there is no browser to draw the window with, and none can be installed. */
export function ensureBrowser() {
  const named = process.env.PLOVIN_BROWSER
  // The application doesn't look for another browser in place of a wrong setting either.
  if (named && !isProgram(named)) stop(`PLOVIN_BROWSER is ${named}, which is no program on this computer.`)
  if (findBrowser()) return
  if (installDebianPackages('chromium') && findBrowser()) return
  stop(
    'Plovin Arbenza draws its window with Chromium, Google Chrome or Microsoft Edge, and none was found.\n' +
      'Install one of them, or set PLOVIN_BROWSER to its program.',
  )
}

/** The files of a folder in a fixed order, without its tests; a single file by itself. */
function sourceFiles(path) {
  if (!statSync(path).isDirectory()) return [path]
  return readdirSync(path, { withFileTypes: true })
    .sort((a, b) => (a.name < b.name ? -1 : 1))
    .flatMap(entry => (/\.test\.tsx?$/.test(entry.name) ? [] : sourceFiles(join(path, entry.name))))
}

/** Names a build after everything that it depends on, so that a change of any of it leads to another build. */
function sourcesHash() {
  const hash = createHash('sha256').update(process.version.split('.')[0])
  for (const path of BUILT_FROM) {
    for (const file of sourceFiles(join(root, path))) {
      hash.update(file.slice(root.length)).update(readFileSync(file))
    }
  }
  return hash.digest('hex').slice(0, 16)
}

/** The folder of the build for the sources as they are, made when it isn't there yet. */
export const ensureBuild = () => stopOnFullDisk(buildWhatChanged)

function buildWhatChanged() {
  const builds = join(root, 'dist')
  const folder = join(builds, sourcesHash())
  if (existsSync(folder)) return folder

  stopUnlessWritable(existsSync(builds) ? builds : root)
  console.log('Building …')
  mkdirSync(builds, { recursive: true })
  // Another start may be building too: each has a folder of its own.
  const unfinished = join(builds, `.unfinished-${process.pid}`)
  buildInto(unfinished)
  flushSync(unfinished)
  try {
    moveSync(unfinished, folder)
  } catch (error) {
    rmSync(unfinished, { recursive: true, force: true })
    // When it is there now, another start has built the same sources meanwhile.
    if (!existsSync(folder)) throw error
  }
  removeOldBuilds(builds)
  return folder
}

function buildInto(folder) {
  const vite = join(root, 'node_modules', 'vite', 'bin', 'vite.js')
  const env = { ...process.env, BUILD_OUT: folder, NODE_ENV: 'production' }
  const args = [vite, 'build', '--app', '--bypass-lock', '--logLevel', 'warn']
  const { status, isDiskFull } = runWriting(process.execPath, args, { env })
  if (status !== 0) {
    rmSync(folder, { recursive: true, force: true })
    stop(isDiskFull ? DISK_FULL : 'The build failed.')
  }

  // The command pack is installed into the agents from here.
  cpSync(join(root, 'vask'), join(folder, 'vask'), { recursive: true })
  // The test runners of products load these as they are.
  cpSync(join(root, 'main/stages/checks/reporters'), join(folder, 'main/reporters'), { recursive: true })
}

function removeOldBuilds(builds) {
  const builtAt = name => statSync(join(builds, name)).mtimeMs
  const newestFirst = readdirSync(builds)
    .filter(name => /^[0-9a-f]{16}$/.test(name))
    .sort((one, other) => builtAt(other) - builtAt(one))
  for (const name of newestFirst.slice(BUILDS_KEPT)) {
    rmSync(join(builds, name), { recursive: true, force: true })
  }
}
