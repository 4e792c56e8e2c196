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

const CALM = { perSecond: 100, seconds: 5 }
const FLOOD = { perSecond: 5000, seconds: 10 }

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

const at = (sorted: readonly number[], share: number) => sorted[Math.floor(sorted.length * share)] ?? 0

async function turn({ perSecond, seconds }: typeof CALM, show: (tracker: TurnTracker) => void) {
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

/** A page gets a text, so the view is written out. */
function pushView(tracker: TurnTracker): void {
  const view = { lines: tracker.lines, steps: tracker.claudeSteps(), tokens: tracker.tokens }
  push(Stage06Channels.event, JSON.stringify(view) as never)
  window.pushed.length = 0
}

try {
  const delays: number[] = []
  await turn(CALM, tracker => {
    pushView(tracker)
    const said = /^It is ([\d.]+)$/.exec(tracker.lines.at(-1)?.text ?? '')
    if (said) delays.push(performance.timeOrigin + performance.now() - Number(said[1]))
  })
  delays.sort((one, other) => one - other)
  const median = at(delays, 0.5)
  report(`From a line to the pushed view, of ${delays.length} lines at ${CALM.perSecond} a second:`)
  report(`  median ${median.toFixed(1)} ms, 95 of 100 within ${at(delays, 0.95).toFixed(1)} ms`)

  const loop = monitorEventLoopDelay({ resolution: 1 })
  let shown = 0
  loop.enable()
  await turn(FLOOD, tracker => {
    if (performance.now() - shown < VIEW_EVERY_MS) return
    shown = performance.now()
    pushView(tracker)
  })
  loop.disable()
  const usual = loop.percentile(99) / 1e6
  const worst = loop.max / 1e6
  report(`A click waits, while ${FLOOD.perSecond} lines a second come in:`)
  report(`  99 of 100 times at most ${usual.toFixed(1)} ms, at worst ${worst.toFixed(1)} ms`)
  const good = median < VIEW_GOAL_MS && usual < CLICK_GOAL_MS
  report(good ? 'As quick as it should be.' : 'TOO SLOW')
  process.exitCode = good ? 0 : 1
} finally {
  stopDiagnostics()
  rmSync(folder, { recursive: true, force: true })
}
