// What every stand-in for a program runs: it logs the call, gives a planned answer where there is one, and leaves the
// rest to the program's own part.

import {
  appendFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

/** Each answers with its exit code, when it isn't 0. */
const PARTS = {
  claude: () => import('./agents/claude.mjs'),
  codex: () => import('./agents/codex.mjs'),
  gemini: () => import('./agents/gemini.mjs'),
  opencode: () => import('./agents/opencode.mjs'),
  semgrep: () => import('./semgrep.mjs'),
  'sonar-scanner': () => import('./sonar-scanner.mjs'),
  docker: () => import('./docker.mjs'),
  'playwright-mcp': () => import('./playwright-mcp.mjs'),
  'proxydesk-mcp-server': () => import('./proxydesk-mcp-server.mjs'),
  npm: () => import('./installers.mjs'),
  curl: () => import('./installers.mjs'),
  uv: () => import('./installers.mjs'),
  pipx: () => import('./installers.mjs'),
  brew: () => import('./installers.mjs'),
}

/** What the application hands to programs in their environment, and tests want to see there. */
const TOLD =
  /^(?:PLOVIN_(?:API|OLLAMA).*|ANTHROPIC_.*|CLAUDE.*|GOOGLE_.*|GEMINI_.*|RIPGREP_.*|CODEX_.*|OPENCODE_.*|SEMGREP_.*|SONAR(?:QUBE)?_.*|VASK_.*|XDG_DATA_HOME|NONINTERACTIVE|NO_BROWSER|CI)$/

const [name, folder, ...args] = process.argv.slice(2)
const call = [name, ...args].join(' ')
const env = Object.fromEntries(Object.entries(process.env).filter(([key]) => TOLD.test(key)))
const entry = { double: name, call, args, cwd: process.cwd(), env }
appendFileSync(join(folder, 'calls.jsonl'), `${JSON.stringify(entry)}\n`)

// An application that was killed has left it behind, and its test is over.
setInterval(() => existsSync(folder) || process.exit(), 1000).unref()

const planned = takePlan()
if (planned) {
  await give(planned)
} else {
  const { default: run } = await PARTS[name]()
  process.exitCode = (await run({ name, args, folder, state: stateOf(name) })) ?? 0
}

function takePlan() {
  const plans = join(folder, 'plans')
  for (const file of readdirSync(plans).sort()) {
    const path = join(plans, file)
    try {
      const { begins, pattern, flags, answer } = JSON.parse(readFileSync(path, 'utf8'))
      if (begins ? !call.startsWith(begins) : !new RegExp(pattern, flags).test(call)) continue
      unlinkSync(path)
      return answer
    } catch {
      // Another program has just taken it.
    }
  }
}

async function give({ stdout = '', stderr = '', code = 0, signal, hang, delayMs = 0 }) {
  await wait(delayMs)
  process.stdout.write(stdout)
  process.stderr.write(stderr)
  if (hang) await wait(2 ** 31 - 1)
  if (signal) {
    process.kill(process.pid, signal)
    await wait(60_000)
  }
  process.exitCode = code
}

/** What the program remembers from one call to the next. */
function stateOf(program) {
  const file = join(folder, 'state', `${program}.json`)
  return {
    get: () => (existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}),
    set(change) {
      // In one step: the program may be ended in the middle of it.
      const next = `${file}.${process.pid}`
      writeFileSync(next, JSON.stringify({ ...stateOf(program).get(), ...change }))
      renameSync(next, file)
    },
  }
}
