// What runs when the application starts a program that is a stand-in: `node program.mjs <name> <folder> <its
// arguments>`. It logs the call, and gives the answer that a test has planned for it. Without one, the program's own
// file answers as the real program would. All of it lies in the folder: `calls.jsonl`, `plans`, `turns` and `state`
// (see `programs.ts`).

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

/** Each file's default function answers the program's exit code; nothing stands for 0. */
const PROGRAMS = {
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

/** The variables that the application sets for programs. Tests see them in the log; all others are left out there. */
const LOGGED_VARIABLES =
  /^(?:PLOVIN_(?:API|OLLAMA).*|ANTHROPIC_.*|CLAUDE.*|GOOGLE_.*|GEMINI_.*|RIPGREP_.*|CODEX_.*|OPENCODE_.*|SEMGREP_.*|SONAR(?:QUBE)?_.*|VASK_.*|XDG_DATA_HOME|NONINTERACTIVE|NO_BROWSER|CI)$/

/** More than three weeks: until somebody ends the program. */
const FOREVER_MS = 2 ** 31 - 1

const [name, folder, ...args] = process.argv.slice(2)
const call = [name, ...args].join(' ')
const env = Object.fromEntries(Object.entries(process.env).filter(([key]) => LOGGED_VARIABLES.test(key)))
const entry = { double: name, call, args, cwd: process.cwd(), env }
appendFileSync(join(folder, 'calls.jsonl'), `${JSON.stringify(entry)}\n`)

// When a test is over, it removes the folder. Whoever still runs then was left behind by an application that was
// killed.
setInterval(() => existsSync(folder) || process.exit(), 1000).unref()

const plannedAnswer = takePlannedAnswer()
if (plannedAnswer) {
  await give(plannedAnswer)
} else {
  const { default: run } = await PROGRAMS[name]()
  process.exitCode = (await run({ name, args, folder, state: stateOf(name) })) ?? 0
}

/**
 * The oldest one that fits this call, and is used up now. Each is a file of its own, so no two programs take the same.
 */
function takePlannedAnswer() {
  const plans = join(folder, 'plans')
  for (const file of readdirSync(plans).sort()) {
    const path = join(plans, file)
    try {
      const { begins, pattern, flags, answer } = JSON.parse(readFileSync(path, 'utf8'))
      const fits = begins ? call.startsWith(begins) : new RegExp(pattern, flags).test(call)
      if (!fits) continue
      unlinkSync(path)
      return answer
    } catch {
      // Another program has just taken it.
    }
  }
}

/** The answer is a `PlannedRun` (`programs.ts`). */
async function give({ stdout = '', stderr = '', code = 0, signal, hang, delayMs = 0 }) {
  await wait(delayMs)
  process.stdout.write(stdout)
  process.stderr.write(stderr)
  if (hang) await wait(FOREVER_MS)
  if (signal) {
    process.kill(process.pid, signal)
    // The signal takes a moment to arrive.
    await wait(60_000)
  }
  process.exitCode = code
}

/** What a program keeps from one call to the next, such as its account. Tests set it with `programs.set`. */
function stateOf(program) {
  const file = join(folder, 'state', `${program}.json`)
  return {
    get: () => (existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}),
    /** Fields that aren't named stay as they are. */
    set(changes) {
      // Renamed once it is whole: the program may be ended in the middle of writing.
      const next = `${file}.${process.pid}`
      writeFileSync(next, JSON.stringify({ ...stateOf(program).get(), ...changes }))
      renameSync(next, file)
    },
  }
}
