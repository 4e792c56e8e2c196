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
/** What is older is of a process that was killed, whose number another one may have by now. */
const INSTALLS_AT_MOST_MS = 15 * 60_000
/** An application that still runs loads files from its own build, so the newest few stay. */
const BUILDS_KEPT = 3

/** Null: it was killed. */
function statusOf(program, args, env = process.env, stdio = 'inherit') {
  // npm is a batch file on Windows, which only the command interpreter starts.
  const shell = process.platform === 'win32' && program === 'npm'
  return spawnSync(program, args, { cwd: root, stdio, env, shell }).status
}

const run = (...asked) => statusOf(...asked) === 0

function stop(message) {
  console.error(message)
  process.exit(1)
}

/** Said before npm or the build fail over it, which blame other things. */
function mustWrite(...folders) {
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

export function mustSuit() {
  if (process.platform === 'win32' && process.arch === 'arm64') {
    stop(
      'The database that Plovin Arbenza keeps its data in doesn’t run on Node.js for ARM64 under Windows.\n' +
        'Install Node.js for x64 from https://nodejs.org, which runs on this computer too, and start again.',
    )
  }
}

/** One start installs at a time: two would empty the folder for each other. Gives what ends the turn. */
function takeTurn() {
  const turn = join(root, 'dist', '.installing')
  mkdirSync(join(root, 'dist'), { recursive: true })
  let isTold = false
  while (true) {
    try {
      writeFileSync(turn, `${process.pid}`, { flag: 'wx' })
      return () => rmSync(turn, { force: true })
    } catch (error) {
      if (error.code !== 'EEXIST') {
        // A full disk takes the file, and nothing into it: the next start would wait for nobody.
        rmSync(turn, { force: true })
        throw error
      }
    }
    if (!installs(turn)) {
      rmSync(turn, { force: true })
      continue
    }
    if (!isTold) console.log('Another start is installing them already. This one waits for it.')
    isTold = true
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300)
  }
}

function installs(turn) {
  try {
    const lastsMs = Math.min(uptime() * 1000, INSTALLS_AT_MOST_MS)
    if (Date.now() - statSync(turn).mtimeMs > lastsMs) return false
    const pid = Number(readFileSync(turn, 'utf8'))
    // Empty: it is just being written.
    return !pid || (pid !== process.pid && process.kill(pid, 0))
  } catch (error) {
    // Else it is another user's, or has just ended.
    return error.code !== 'ESRCH'
  }
}

export function ensureDependencies() {
  mustSuit()
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  const mark = join(root, 'node_modules', '.installed')
  const isThere = () => existsSync(mark) && readFileSync(mark, 'utf8') === wanted
  if (isThere()) return
  mustWrite(root, join(root, 'node_modules'), join(root, 'dist'))
  console.log('Installing what Plovin Arbenza is built from …')
  const endTurn = takeTurn()
  if (isThere()) return endTurn()
  // npm asks for hundreds of packages again and again before it says a word.
  if (
    !run(
      'npm',
      ['view', 'typescript', 'version', '--fetch-retries=0', '--fetch-timeout=10000'],
      process.env,
      'ignore',
    )
  ) {
    console.log('The package registry doesn’t answer. Are you online? npm goes on trying for some minutes.')
  }
  // npm lists here what it has installed whole, and takes the rest for whole, too, once it is there. So the list is away
  // meanwhile: after a kill it is missing, and everything comes anew.
  const list = join(root, 'node_modules', '.package-lock.json')
  const whole = existsSync(list) ? readFileSync(list) : null
  rmSync(list, { force: true })
  // `npm ci` empties the folder first, which would break whatever runs from it.
  const status = statusOf('npm', [...(whole ? ['install', '--no-save'] : ['ci']), '--no-progress'])
  // What fails by itself leaves everything as it was.
  if (whole && status) writeFileSync(list, whole)
  if (status !== 0) {
    endTurn()
    stop('The packages could not be installed. npm says why above. Are you online?')
  }
  flushSync(join(root, 'node_modules'))
  writeFileSync(mark, wanted)
  endTurn()
}

export const isDebianRoot = () =>
  process.platform === 'linux' && process.getuid() === 0 && existsSync('/usr/bin/apt-get')

let answers = null

/** Asked once: apt would wait for every one of a hundred packages on its own. */
export function mirrorAnswers() {
  if (answers !== null) return answers
  const env = { ...process.env, LC_ALL: 'C', RES_OPTIONS: 'timeout:3 attempts:1' }
  let why = ''
  // A second time with more patience: one bad moment must not cost all that needs them.
  for (const seconds of [10, 30]) {
    const args = ['update', '-q', '-o', 'Acquire::Retries=0', '-o', `Acquire::http::Timeout=${seconds}`]
    const { stdout, stderr } = spawnSync('apt-get', args, { env, encoding: 'utf8' })
    // One source of several that is gone is no reason to do without the others.
    answers = /^(?:Hit|Get):/m.test(stdout)
    if (answers) return true
    why = stderr.split('\n')[0]
  }
  console.log(`No Debian package can be had now. ${why}`)
  return false
}

/** Installs Debian packages where that needs nobody's password. */
export function installDebianPackages(...names) {
  if (!isDebianRoot() || answers === false) return false
  console.log(`Installing ${names.join(', ')} …`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  return mirrorAnswers() && run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...names], env)
}

export function ensureGit() {
  const problem = () => {
    const { status, stdout } = spawnSync('git', ['--version'], { encoding: 'utf8' })
    if (status === 0) return gitTooOld(stdout)
    return 'Plovin Arbenza keeps your products in git repositories, and git was not found.'
  }
  if (!problem()) return
  installDebianPackages('git')
  const left = problem()
  if (!left) return
  stop(`${left}\nInstall it from https://git-scm.com or with your system’s packages, and start again.`)
}

export function ensureBrowser() {
  const named = process.env.PLOVIN_BROWSER
  // The application passes over no such setting either.
  if (named && !isProgram(named)) stop(`PLOVIN_BROWSER is ${named}, which is no program on this computer.`)
  if (findBrowser()) return
  if (installDebianPackages('chromium') && findBrowser()) return
  stop(
    'Plovin Arbenza draws its window with Chromium, Google Chrome or Microsoft Edge, and none was found.\n' +
      'Install one of them, or set PLOVIN_BROWSER to its program.',
  )
}

function sourceFiles(path) {
  if (!statSync(path).isDirectory()) return [path]
  return readdirSync(path, { withFileTypes: true })
    .sort((a, b) => (a.name < b.name ? -1 : 1))
    .flatMap(entry => (/\.test\.tsx?$/.test(entry.name) ? [] : sourceFiles(join(path, entry.name))))
}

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
export function ensureBuild() {
  const builds = join(root, 'dist')
  const folder = join(builds, sourcesHash())
  if (existsSync(folder)) return folder

  mustWrite(existsSync(builds) ? builds : root)
  console.log('Building …')
  const unfinished = join(builds, `.unfinished-${process.pid}`)
  mkdirSync(builds, { recursive: true })
  const vite = join(root, 'node_modules', 'vite', 'bin', 'vite.js')
  const env = { ...process.env, BUILD_OUT: unfinished, NODE_ENV: 'production' }
  // Another start may be building too: each has a folder of its own.
  if (!run(process.execPath, [vite, 'build', '--app', '--bypass-lock', '--logLevel', 'warn'], env)) {
    rmSync(unfinished, { recursive: true, force: true })
    stop('The build failed.')
  }
  // The command pack is installed into the agents from here.
  cpSync(join(root, 'vask'), join(unfinished, 'vask'), { recursive: true })
  // The test runners of products load these as they are.
  cpSync(join(root, 'main/stages/checks/reporters'), join(unfinished, 'main/reporters'), { recursive: true })
  flushSync(unfinished)
  try {
    moveSync(unfinished, folder)
  } catch (error) {
    // Another start has built the same sources meanwhile.
    rmSync(unfinished, { recursive: true, force: true })
    if (!existsSync(folder)) throw error
  }
  const age = name => statSync(join(builds, name)).mtimeMs
  const older = readdirSync(builds)
    .filter(name => /^[0-9a-f]{16}$/.test(name))
    .sort((a, b) => age(b) - age(a))
    .slice(BUILDS_KEPT)
  for (const name of older) rmSync(join(builds, name), { recursive: true, force: true })
  return folder
}
