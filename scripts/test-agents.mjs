// `npm run test:agents`: runs the real coding agents against a model on this machine, to see that the application speaks
// their language and that the stand-ins of the other tests still do. It downloads more than a gigabyte, once.

import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ensureDependencies, root } from './prepare.mjs'

const AGENTS = {
  '@anthropic-ai/claude-code': '2.1.358',
  '@google/gemini-cli': '0.72.0',
  '@openai/codex': '0.177.4',
  'opencode-ai': '1.19.5',
}

/**
 * Two of them have a script that puts the program for this system in its place. npm brings the program, but is told
 * below to run no scripts.
 */
const SETUP_SCRIPTS = { '@anthropic-ai/claude-code': 'install.cjs', 'opencode-ai': 'postinstall.mjs' }

const folder = join(tmpdir(), 'plovin-agents')

function stop(message) {
  console.error(message)
  process.exit(1)
}

ensureDependencies()
// Everybody on this computer can put a folder of that name there, with programs of their own in it.
if (existsSync(folder) && process.getuid && statSync(folder).uid !== process.getuid()) {
  stop(`${folder} belongs to another user. Set TMPDIR to a folder of your own.`)
}
ensureAgents()
const { status } = runTests()
process.exit(status ?? 1)

/** Installs the agents, unless exactly these versions are installed already. */
function ensureAgents() {
  const packageJson = JSON.stringify({ private: true, dependencies: AGENTS }, null, 2)
  const installedPackageJson = join(folder, '.ready')
  if (existsSync(installedPackageJson) && readFileSync(installedPackageJson, 'utf8') === packageJson) return

  console.log(`Installing the agents into ${folder} …`)
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'package.json'), packageJson)
  const args = ['install', '--ignore-scripts', '--no-audit', '--no-fund', '--no-progress']
  const { status } = spawnSync('npm', args, {
    cwd: folder,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
  if (status !== 0) stop('The agents could not be installed. Are you online?')

  for (const [name, script] of Object.entries(SETUP_SCRIPTS)) {
    const setup = spawnSync(process.execPath, [script], {
      cwd: join(folder, 'node_modules', name),
      stdio: 'inherit',
      // Offline, the script can't fetch a missing program from somewhere by itself.
      env: { ...process.env, npm_config_offline: 'true' },
    })
    if (setup.status !== 0) stop(`${name} could not be set up. Delete ${folder} and try again.`)
  }
  writeFileSync(installedPackageJson, packageJson)
}

function runTests() {
  const vitest = join(root, 'node_modules', 'vitest', 'vitest.mjs')
  const args = [vitest, 'run', '--project', 'agents', ...process.argv.slice(2)]
  return spawnSync(process.execPath, args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, PLOVIN_REAL_AGENTS: join(folder, 'node_modules', '.bin') },
  })
}
