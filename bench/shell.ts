// How soon the window is there, next to the same browser opening an empty one, and how quickly the page and the main
// process talk. `node bench/run.mjs shell`

import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { connect } from '../main/shell/browser/connection'
import { findBrowser } from '../main/shell/browser/find'
import { buildSmallApp } from '../main/shell/for-tests/build'
import { median, reportFigure } from './figures'

const ROUNDS = 8
const SMALL_REQUESTS = 500
const LARGE_REQUESTS = 60
/** How many times as long as an empty window the application may take to start. */
const START_GOAL = 1.3
/** From a request of the page to the answer, in milliseconds. */
const ANSWER_GOALS = { small: 1, large: 30, typographic: 40 }

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const files = join(folder, 'site')
const program = await buildSmallApp(join(folder, 'app'))
mkdirSync(files)
writeFileSync(join(files, 'index.html'), '<!doctype html><body><script src="page.js"></script>')
writeFileSync(
  join(files, 'page.js'),
  `async function timesOf(what, count) {
    const times = []
    while (times.length < count) {
      const start = performance.now()
      await plovin.ask(what)
      times.push(performance.now() - start)
    }
    return times
  }
  plovin.ask('say', 'loaded')
  addEventListener('load', async () => {
    await new Promise(done => setTimeout(done, 2000)) // the browser goes on starting for a while
    await timesOf('small', 50)
    await timesOf('large', 10)
    plovin.ask('say', {
      small: await timesOf('small', ${SMALL_REQUESTS}),
      large: await timesOf('large', ${LARGE_REQUESTS}),
      typographic: await timesOf('typographic', ${LARGE_REQUESTS}),
    })
  })`,
)

/**
 * How long the browser alone takes from its start to an empty page. The rounds take turns with two folders for its data,
 * since the last browser may still write into its own.
 */
async function timeToEmptyWindow(round: number): Promise<number> {
  const start = performance.now()
  const args = [
    '--headless=new',
    '--no-first-run',
    '--remote-debugging-pipe=cbor',
    '--app=data:text/html,',
    `--user-data-dir=${folder}/empty-${round % 2}`,
  ]
  // For root, the browser starts in this way only.
  if (process.getuid?.() === 0) args.push('--no-sandbox')
  const child = spawn(findBrowser(null), args, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
  const browser = connect(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const timeToPage = new Promise<number>(resolve => {
    browser.on('Target.attachedToTarget', async ({ sessionId, targetInfo }) => {
      if (targetInfo.type !== 'page') return
      const page = browser.session(sessionId)
      const loaded = `document.readyState === 'complete' || new Promise(loaded => { onload = loaded }).then(() => 0)`
      await page.send('Runtime.evaluate', { expression: loaded, awaitPromise: true })
      resolve(performance.now() - start)
    })
  })
  browser.tell('Target.setAutoAttach', { autoAttach: true, flatten: true, waitForDebuggerOnStart: false })
  const ms = await timeToPage
  browser.tell('Browser.close')
  await endOf(child)
  return ms
}

/** In milliseconds. */
interface Times {
  /** From the start of the process to the first request of its page. */
  start: number
  small: number[]
  large: number[]
  typographic: number[]
}

/** Starts our application, and waits for what its page has measured. */
async function timesOfApplication(round: number): Promise<Times> {
  const start = performance.now()
  const child = spawn(process.execPath, [program], {
    env: { ...process.env, DATA: join(folder, `data-${round % 2}`), FILES: files, LOCK: '1' },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let timeToPage = 0
  for await (const line of createInterface(child.stdout)) {
    // First the page says 'loaded', then its times.
    const [, message] = JSON.parse(line)
    if (message === 'loaded') {
      timeToPage = performance.now() - start
    } else {
      child.kill('SIGTERM')
      await endOf(child)
      return { start: timeToPage, ...message }
    }
  }
  throw new Error('The application ended early.')
}

const endOf = (child: ChildProcess) => new Promise(resolve => child.once('exit', resolve))

const emptyWindowTimes: number[] = []
const applicationTimes: Times[] = []
// The first round with each of the two folders only fills the caches.
for (let round = 0; round <= ROUNDS + 1; round++) {
  emptyWindowTimes.push(await timeToEmptyWindow(round))
  applicationTimes.push(await timesOfApplication(round))
}
rmSync(folder, { recursive: true, force: true, maxRetries: 5 })

const emptyWindowMs = median(emptyWindowTimes.slice(2))
const startMs = median(applicationTimes.slice(2).map(times => times.start))
const ratio = startMs / emptyWindowMs
reportFigure('start', {
  value: ratio,
  shown: `${startMs.toFixed(0)} ms, the empty window ${emptyWindowMs.toFixed(0)} ms`,
  goal: START_GOAL,
  note: `${ratio.toFixed(2)}, `,
})

const ANSWERS = [
  { kind: 'small', what: 'small request', digits: 2 },
  { kind: 'large', what: 'answer of 1 MB', digits: 1 },
  { kind: 'typographic', what: 'the same with quotation marks', digits: 1 },
] as const
for (const { kind, what, digits } of ANSWERS) {
  const ms = median(applicationTimes.flatMap(times => times[kind]))
  reportFigure(what, {
    value: ms,
    shown: `${ms.toFixed(digits)} ms`,
    goal: ANSWER_GOALS[kind],
    note: `${ms.toFixed(2)}, `,
  })
}
