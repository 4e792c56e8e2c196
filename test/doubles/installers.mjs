// The programs that install others: npm, uv, pipx, Homebrew, and curl for the vendors' own scripts. What they "install"
// is another stand-in.

import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { addProgram } from './launcher.mjs'

const PACKAGES = {
  '@anthropic-ai/claude-code': ['claude', '2.1.358'],
  '@openai/codex': ['codex', '0.177.3'],
  '@google/gemini-cli': ['gemini', '0.72.0'],
  'opencode-ai': ['opencode', '1.19.5'],
  '@playwright/mcp': ['playwright-mcp', '0.0.86'],
  semgrep: ['semgrep', '1.140.0'],
}

/** Only a script that runs at the end of the installation brings the program itself. */
const MADE_BY_SCRIPT = ['@anthropic-ai/claude-code', 'opencode-ai']

const CASKS = { 'claude-code': 'claude', codex: 'codex' }

const SCRIPTS = {
  'https://claude.ai/install.sh': ['claude', '.local/share/claude/versions/2.1.358/claude'],
  'https://chatgpt.com/codex/install.sh': ['codex', '.codex/packages/standalone/bin/codex'],
  'https://opencode.ai/install': ['opencode', '.opencode/bin/opencode'],
}

export default function installer(call) {
  return { npm, curl, uv: python, pipx: python, brew }[call.name](call)
}

/** State: `ofSystem`, when it came with the system and the user may not write where it keeps what is global. */
function npm({ args, folder, state }) {
  const [command, wanted] = args
  if (command === 'view' && args[2] === 'version') {
    const latest = PACKAGES[wanted]?.[1]
    if (latest) return void console.log(latest)
    console.error(`npm error 404 Not Found: ${wanted}`)
    return 1
  }
  const prefix = args.includes('--prefix') ? args[args.indexOf('--prefix') + 1] : folder
  if (command === 'install' && prefix === folder && state.get().ofSystem) {
    console.error(
      'npm error code EACCES\nnpm error syscall mkdir\nnpm error path /usr/lib/node_modules/@acme',
    )
    return 243
  }
  if (args.includes('--install-links')) return linkVask(prefix)
  const pkg = command === 'install' && wanted === '-g' && args.at(-1).replace(/@latest$/, '')
  if (!pkg) return realOne('npm', args, folder)
  if (!PACKAGES[pkg]) return 1
  const [program] = PACKAGES[pkg]
  const place = `lib/node_modules/${pkg}/bin/${program}`
  addProgram(folder, program, place, prefix)
  console.log('added 1 package in 1s')
  if (!MADE_BY_SCRIPT.includes(pkg) || args.includes(`--allow-scripts=${pkg}`)) return
  writeFileSync(join(prefix, place), '#!/bin/sh\necho "native binary not installed" >&2\nexit 1\n')
  console.error(
    'npm warn install-scripts 1 package had install scripts blocked because they are not covered by allowScripts:',
  )
}

/** Our own package, as a checkout that is linked. */
function linkVask(prefix) {
  const program = fileURLToPath(new URL('../../vask/bin/vask.js', import.meta.url))
  mkdirSync(join(prefix, 'bin'), { recursive: true })
  symlinkSync(program, join(prefix, 'bin', 'vask'))
}

function curl({ args, folder }) {
  const address = args.at(-1)
  if (/^http:\/\/(?:127\.0\.0\.1|localhost)\b/.test(address)) return realOne('curl', args, folder)
  const script = SCRIPTS[address]
  if (!script) return 22
  const [program, place] = script
  const target = join(folder, 'bin', program)
  // A script that installs as the vendors' do: it puts the program there and says so.
  addProgram(folder, program, place)
  console.log(`test -x '${target}' && echo 'Installed ${program}'`)
}

function python({ name, args, folder }) {
  const pkg = args.at(-1)
  if (!PACKAGES[pkg]) return 1
  const place = name === 'uv' ? `uv/tools/${pkg}` : `pipx/venvs/${pkg}`
  addProgram(folder, PACKAGES[pkg][0], `${place}/bin/${PACKAGES[pkg][0]}`)
}

function brew({ args, folder }) {
  const pkg = args.at(-1).split('/').at(-1)
  const program = CASKS[pkg] ?? pkg.replace(/-cli$/, '')
  addProgram(folder, program, `${args.includes('--cask') ? 'Caskroom' : 'Cellar'}/${pkg}/1/${program}`)
}

/** The next one of that name on the PATH. */
function realOne(name, args, folder) {
  const places = (process.env.PATH ?? '').split(delimiter).filter(place => place !== join(folder, 'bin'))
  const real = places.map(place => join(place, name)).find(existsSync)
  return real ? spawnSync(real, args, { stdio: 'inherit' }).status : 127
}
