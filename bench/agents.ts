// How soon a screen hears of what an agent does, and whether an agent that prints without pause keeps a click waiting.
// `node bench/run.mjs agents`

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { runAgentTurn, TurnTracker } from '../main/agents'
import { push } from '../main/core/bridge/handlers'
import { Stage06Channels } from '../main/core/bridge/pipeline-stages'
import { loadConfig, setConfig } from '../main/core/config'
import { initDiagnostics, stopDiagnostics } from '../main/core/diagnostics'
import { fakeShell } from '../main/core/for-tests/fake-shell'
import { setShell } from '../main/core/shell'
import { quantile } from './figures'

/** How many lines an agent prints, and for how long. */
interface Pace {
  perSecond: number
  seconds: number
}
const CALM: Pace = { perSecond: 100, seconds: 5 }
const FLOOD: Pace = { perSecond: 5000, seconds: 10 }

const VIEW_GOAL_MS = 20
const CLICK_GOAL_MS = 50

/** How often a stage shows its view anew while much happens. */
const VIEW_EVERY_MS = 250

/** A Claude Code that does nothing but say what time it is, in between the calls of its tools. */
const AGENT = `#!${process.execPath}
const [perSecond, seconds] = process.env.PACE.split(' ').map(Number)
const now = () => performance.timeOrigin + performance.now()
const print = event => process.stdout.write(JSON.stringify(event) + '\\n')
const say = item => print({ type: 'assistant', message: { id: 'm' + sent, content: [item], usage: { output_tokens: 9 } } })
let sent = 0
const started = now()
const timer = setInterval(() => {
  for (; sent < Math.min(perSecond * seconds, ((now() - started) / 1000) * perSecond); sent++) {
    const call = { type: 'tool_use', id: 't' + sent, name: 'Bash', input: { command: 'npm test -- ' + 'x'.repeat(200) } }
    say(sent % 2 ? call : { type: 'text', text: 'It is ' + now() })
  }
  if (sent < perSecond * seconds) return
  clearInterval(timer)
  print({ type: 'result', is_error: false, result: 'Done.', usage: {} })
}, 5)
`

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const report = console.log
// What the application says of a turn goes into its log as always, but not into the report.
console.log = () => {}

const shell = fakeShell(join(folder, 'user'))
const window = shell.windows.create()
setShell(shell)
setConfig(loadConfig({ PLOVIN_SHELL_ENV: 'inherit' }))
initDiagnostics(join(folder, 'logs'))
writeFileSync(join(folder, 'claude'), AGENT, { mode: 0o755 })

/** Runs the agent at this pace. `show` is called whenever a stage would show its view anew. */
async function runTurn({ perSecond, seconds }: Pace, show: (tracker: TurnTracker) => void) {
  const tracker = new TurnTracker(folder)
  const result = await runAgentTurn({
    agent: { engine: 'claude_code', reason: null },
    cwd: folder,
    prompt: 'Go',
    sessionId: null,
    env: {
      ...process.env,
      PATH: `${folder}${delimiter}${process.env.PATH}`,
      PACE: `${perSecond} ${seconds}`,
    },
    onEvent: event => {
      if (tracker.feed(event)) show(tracker)
    },
  })
  if (!result.ok) throw new Error(`The turn has failed: ${result.error}`)
}

/** Sends the window what a stage shows of a turn. The page gets a text, so the view is written out. */
function pushView(tracker: TurnTracker): void {
  const view = { lines: tracker.lines, steps: tracker.claudeSteps(), tokens: tracker.tokens }
  push(Stage06Channels.event, JSON.stringify(view) as never)
  window.pushed.length = 0
}

try {
  const delays: number[] = []
  await runTurn(CALM, tracker => {
    pushView(tracker)
    const printedAt = /^It is ([\d.]+)$/.exec(tracker.lines.at(-1)?.text ?? '')?.[1]
    if (printedAt) delays.push(performance.timeOrigin + performance.now() - Number(printedAt))
  })
  const usualDelay = quantile(delays, 0.5)
  report(`From a line to the pushed view, of ${delays.length} lines at ${CALM.perSecond} a second:`)
  report(`  median ${usualDelay.toFixed(1)} ms, 95 of 100 within ${quantile(delays, 0.95).toFixed(1)} ms`)

  // A click waits for as long as the process is busy with something else.
  const waiting = monitorEventLoopDelay({ resolution: 1 })
  let lastPush = 0
  waiting.enable()
  await runTurn(FLOOD, tracker => {
    if (performance.now() - lastPush < VIEW_EVERY_MS) return
    lastPush = performance.now()
    pushView(tracker)
  })
  waiting.disable()
  // It counts in nanoseconds.
  const usualWait = waiting.percentile(99) / 1e6
  const worstWait = waiting.max / 1e6
  report(`A click waits, while ${FLOOD.perSecond} lines a second come in:`)
  report(`  99 of 100 times at most ${usualWait.toFixed(1)} ms, at worst ${worstWait.toFixed(1)} ms`)
  const isQuick = usualDelay < VIEW_GOAL_MS && usualWait < CLICK_GOAL_MS
  report(isQuick ? 'As quick as it should be.' : 'TOO SLOW')
  process.exitCode = isQuick ? 0 : 1
} finally {
  stopDiagnostics()
  rmSync(folder, { recursive: true, force: true })
}
