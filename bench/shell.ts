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

const ROUNDS = 8
const ASKED = 500
const ASKED_LARGE = 60
const GOALS = { start: 1.3, small: 1, large: 30, typographic: 40 }

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const files = join(folder, 'site')
const program = await buildSmallApp(join(folder, 'app'))
mkdirSync(files)
writeFileSync(join(files, 'index.html'), '<!doctype html><body><script src="page.js"></script>')
writeFileSync(
  join(files, 'page.js'),
  `async function time(what, times) {
    const taken = []
    for (let left = times; left; left--) {
      const start = performance.now()
      await plovin.ask(what)
      taken.push(performance.now() - start)
    }
    return taken
  }
  plovin.ask('say', 'loaded')
  addEventListener('load', async () => {
    await new Promise(done => setTimeout(done, 2000)) // the browser goes on starting for a while
    await time('small', 50)
    await time('large', 10)
    plovin.ask('say', {
      small: await time('small', ${ASKED}),
      large: await time('large', ${ASKED_LARGE}),
      typographic: await time('typographic', ${ASKED_LARGE}),
    })
  })`,
)

/** How long the browser alone takes from its start to an empty page. */
async function emptyWindow(round: number): Promise<number> {
  const start = performance.now()
  const root = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const args = [
    '--headless=new',
    '--no-first-run',
    '--remote-debugging-pipe=cbor',
    '--app=data:text/html,',
    ...root,
  ]
  const child = spawn(findBrowser(null), [...args, `--user-data-dir=${folder}/empty-${round % 2}`], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
  const browser = connect(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const taken = new Promise<number>(resolve => {
    browser.on('Target.attachedToTarget', async ({ sessionId, targetInfo }) => {
      if (targetInfo.type !== 'page') return
      const page = browser.session(sessionId)
      const loaded = `document.readyState === 'complete' || new Promise(loaded => { onload = loaded }).then(() => 0)`
      await page.send('Runtime.evaluate', { expression: loaded, awaitPromise: true })
      resolve(performance.now() - start)
    })
  })
  browser.tell('Target.setAutoAttach', { autoAttach: true, flatten: true, waitForDebuggerOnStart: false })
  const result = await taken
  browser.tell('Browser.close')
  await ended(child)
  return result
}

interface Times {
  start: number
  small: number[]
  large: number[]
  typographic: number[]
}

/** How long our application takes from the start of its process to the first request of its page. */
async function application(round: number): Promise<Times> {
  const start = performance.now()
  const child = spawn(process.execPath, [program], {
    env: { ...process.env, DATA: join(folder, `data-${round % 2}`), FILES: files, LOCK: '1' },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let loaded = 0
  for await (const line of createInterface(child.stdout)) {
    const [, said] = JSON.parse(line)
    if (said === 'loaded') {
      loaded = performance.now() - start
    } else {
      child.kill('SIGTERM')
      await ended(child)
      return { start: loaded, ...said }
    }
  }
  throw new Error('The application ended early.')
}

const ended = (child: ChildProcess) => new Promise(resolve => child.once('exit', resolve))
const median = (values: number[]) => [...values].sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN

const empty: number[] = []
const ours: Times[] = []
// The first round of each only fills the caches.
for (let round = 0; round <= ROUNDS + 1; round++) {
  empty.push(await emptyWindow(round))
  ours.push(await application(round))
}
rmSync(folder, { recursive: true, force: true, maxRetries: 5 })

const alone = median(empty.slice(2))
const start = median(ours.slice(2).map(round => round.start))
const small = median(ours.flatMap(round => round.small))
const large = median(ours.flatMap(round => round.large))
const typographic = median(ours.flatMap(round => round.typographic))
const table = [
  ['start', `${start.toFixed(0)} ms, the empty window ${alone.toFixed(0)} ms`, start / alone, GOALS.start],
  ['small request', `${small.toFixed(2)} ms`, small, GOALS.small],
  ['answer of 1 MB', `${large.toFixed(1)} ms`, large, GOALS.large],
  ['the same with quotation marks', `${typographic.toFixed(1)} ms`, typographic, GOALS.typographic],
] as const
for (const [what, taken, value, goal] of table) {
  console.log(`${value <= goal ? 'ok  ' : 'SLOW'} ${what}: ${taken} (${value.toFixed(2)}, goal ${goal})`)
}
if (table.some(([, , value, goal]) => value > goal)) process.exitCode = 1
