// The programs that install others: npm, uv, pipx, Homebrew, and curl for the vendors' own scripts. They put a program
// where the real ones would put it, and link it into `bin`, but download nothing: the program is another stand-in. What
// npm and curl are asked for beyond that goes to the real ones of this computer.

import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { addProgram } from './launcher.mjs'

/** What each package of npm, uv and pipx brings, and the latest version that npm knows. */
const PACKAGES = {
  '@anthropic-ai/claude-code': { program: 'claude', latest: '2.1.358' },
  '@openai/codex': { program: 'codex', latest: '0.177.3' },
  '@google/gemini-cli': { program: 'gemini', latest: '0.72.0' },
  'opencode-ai': { program: 'opencode', latest: '1.19.5' },
  '@playwright/mcp': { program: 'playwright-mcp', latest: '0.0.86' },
  semgrep: { program: 'semgrep', latest: '1.140.0' },
}

/**
 * A script of these packages brings the program itself, at the end of the installation. npm runs it only with
 * `--allow-scripts`: without, there is a program that does nothing but fail.
 */
const MADE_BY_SCRIPT = ['@anthropic-ai/claude-code', 'opencode-ai']

/** The programs of Homebrew's casks, by the casks' names. */
const CASKS = { 'claude-code': 'claude', codex: 'codex' }

/** What the vendors' own scripts install, and where. */
const SCRIPTS = {
  'https://claude.ai/install.sh': {
    program: 'claude',
    place: '.local/share/claude/versions/2.1.358/claude',
  },
  'https://chatgpt.com/codex/install.sh': {
    program: 'codex',
    place: '.codex/packages/standalone/bin/codex',
  },
  'https://opencode.ai/install': { program: 'opencode', place: '.opencode/bin/opencode' },
}

/** Exit codes of the real programs. */
const NPM_MAY_NOT_WRITE = 243
const CURL_NOT_FOUND = 22
const NO_SUCH_COMMAND = 127

export default function installer(call) {
  return { npm, curl, uv: installForPython, pipx: installForPython, brew }[call.name](call)
}

/**
 * State: `ofSystem`: npm came with the system, so the user may not write into the folder of global packages. `ownPrefix`: the folder
 * that the user's settings name for them.
 */
function npm({ args, folder, state }) {
  const [command, wanted] = args
  if (command === 'view' && args[2] === 'version') return printLatest(wanted)

  const usualPrefix = join(folder, state.get().ownPrefix ?? '')
  const prefix = args.includes('--prefix') ? args[args.indexOf('--prefix') + 1] : usualPrefix
  if (command === 'install' && prefix === folder && state.get().ofSystem) {
    console.error(
      'npm error code EACCES\nnpm error syscall mkdir\nnpm error path /usr/lib/node_modules/@acme',
    )
    return NPM_MAY_NOT_WRITE
  }
  if (args.includes('--install-links')) return linkVask(prefix)

  const isGlobalInstall = command === 'install' && wanted === '-g'
  if (!isGlobalInstall) return runRealOne('npm', args, folder)
  return installPackage(args.at(-1).replace(/@latest$/, ''), { args, folder, prefix })
}

function printLatest(name) {
  const latest = PACKAGES[name]?.latest
  if (latest) return void console.log(latest)
  console.error(`npm error 404 Not Found: ${name}`)
  return 1
}

function installPackage(name, { args, folder, prefix }) {
  if (!PACKAGES[name]) return 1
  const { program } = PACKAGES[name]
  const place = `lib/node_modules/${name}/bin/${program}`
  addProgram(folder, program, { place, prefix })
  console.log('added 1 package in 1s')

  if (!MADE_BY_SCRIPT.includes(name) || args.includes(`--allow-scripts=${name}`)) return
  writeFileSync(join(prefix, place), '#!/bin/sh\necho "native binary not installed" >&2\nexit 1\n')
  console.error(
    'npm warn install-scripts 1 package had install scripts blocked because they are not covered by allowScripts:',
  )
}

/** Our own package, which isn't copied: the program is the one of this checkout. */
function linkVask(prefix) {
  const program = fileURLToPath(new URL('../../vask/bin/vask.js', import.meta.url))
  mkdirSync(join(prefix, 'bin'), { recursive: true })
  symlinkSync(program, join(prefix, 'bin', 'vask'))
}

/** Prints the script at the address, for a shell to run. The program is there already then: the script only says so. */
function curl({ args, folder }) {
  const address = args.at(-1)
  if (/^http:\/\/(?:127\.0\.0\.1|localhost)\b/.test(address)) return runRealOne('curl', args, folder)
  const script = SCRIPTS[address]
  if (!script) return CURL_NOT_FOUND
  const { program, place } = script
  addProgram(folder, program, { place })
  console.log(`test -x '${join(folder, 'bin', program)}' && echo 'Installed ${program}'`)
}

function installForPython({ name, args, folder }) {
  const wanted = args.at(-1)
  if (!PACKAGES[wanted]) return 1
  const { program } = PACKAGES[wanted]
  const packageFolder = name === 'uv' ? `uv/tools/${wanted}` : `pipx/venvs/${wanted}`
  addProgram(folder, program, { place: `${packageFolder}/bin/${program}` })
}

/** Takes every name, also with its source before it: "acme/tools/some-cli". */
function brew({ args, folder }) {
  const wanted = args.at(-1).split('/').at(-1)
  const program = CASKS[wanted] ?? wanted.replace(/-cli$/, '')
  const cellar = args.includes('--cask') ? 'Caskroom' : 'Cellar'
  addProgram(folder, program, { place: `${cellar}/${wanted}/1/${program}` })
}

/** The next program of that name on the PATH, behind the stand-ins. */
function runRealOne(name, args, folder) {
  const places = (process.env.PATH ?? '').split(delimiter).filter(place => place !== join(folder, 'bin'))
  const program = places.map(place => join(place, name)).find(existsSync)
  return program ? spawnSync(program, args, { stdio: 'inherit' }).status : NO_SUCH_COMMAND
}
