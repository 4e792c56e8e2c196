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

/** What two of them need run once: it puts the program for this system, which npm has brought, in its place. */
const SET_UP = { '@anthropic-ai/claude-code': 'install.cjs', 'opencode-ai': 'postinstall.mjs' }

ensureDependencies()

const folder = join(tmpdir(), 'plovin-agents')
const wanted = JSON.stringify({ private: true, dependencies: AGENTS }, null, 2)
// Everybody on this computer can put a folder of that name there, with programs of theirs in it.
if (existsSync(folder) && process.getuid && statSync(folder).uid !== process.getuid()) {
  console.error(`${folder} belongs to another user. Set TMPDIR to a folder of your own.`)
  process.exit(1)
}
const installed = join(folder, '.ready')
if (!existsSync(installed) || readFileSync(installed, 'utf8') !== wanted) {
  console.log(`Installing the agents into ${folder} …`)
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'package.json'), wanted)
  const args = ['install', '--ignore-scripts', '--no-audit', '--no-fund', '--no-progress']
  const { status } = spawnSync('npm', args, {
    cwd: folder,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
  if (status !== 0) {
    console.error('The agents could not be installed. Are you online?')
    process.exit(1)
  }
  for (const [name, script] of Object.entries(SET_UP)) {
    const setUp = spawnSync(process.execPath, [script], {
      cwd: join(folder, 'node_modules', name),
      stdio: 'inherit',
      // It would fetch a program that is missing by itself.
      env: { ...process.env, npm_config_offline: 'true' },
    })
    if (setUp.status !== 0) {
      console.error(`${name} could not be set up. Delete ${folder} and try again.`)
      process.exit(1)
    }
  }
  writeFileSync(installed, wanted)
}

const vitest = join(root, 'node_modules', 'vitest', 'vitest.mjs')
const { status } = spawnSync(
  process.execPath,
  [vitest, 'run', '--project', 'agents', ...process.argv.slice(2)],
  {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, PLOVIN_REAL_AGENTS: join(folder, 'node_modules', '.bin') },
  },
)
process.exit(status ?? 1)
