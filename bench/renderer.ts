// How much the page loads before it shows anything, how soon its first screen is drawn, and how smoothly a long list
// scrolls and a long template is typed in, in the built screens with answers from here. `node bench/run.mjs renderer`

import { readFileSync } from 'node:fs'
import { extname, join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { chromium, type Page } from 'playwright-core'
import type { Requests } from '../main/core/bridge/channels'
import { ok } from '../main/core/result'
import type { PipelineTemplate } from '../main/session/records'
import { card, me, SIGNED_IN } from '../renderer/for-tests/people'
import { findBrowser } from '../scripts/browser.mjs'
import { ensureBuild } from '../scripts/prepare.mjs'
import { STANDARD } from '../services/pipeline/template-store'
import { reportFigure } from './figures'

/** A frame takes 16 ms. A typed letter may need half of it, and leaves the rest to the drawing. */
const GOALS = { scriptKb: 250, firstPaintMs: 300, droppedFrames: 0, letterMs: 8 }
/** A frame that takes longer has kept the next one from being drawn. */
const FRAME_MS = 20
const LOADS = 12
const LONG_LIST = 500
const FRAMES = 200

const build: string = ensureBuild()
const file = (...path: string[]) => readFileSync(join(build, ...path))

/** The first script and what it can't start without, as they are compressed on their way. */
function firstScriptsKb(): number {
  const html = file('renderer', 'index.html').toString()
  const names = [...html.matchAll(/(?:src|href)="\.\/(assets\/[^"]+\.js)"/g)].map(([, name]) => name!)
  return names.reduce((sum, name) => sum + gzipSync(file('renderer', name)).length, 0) / 1000
}

const SIGNED_OUT = { status: 'unauthenticated', user: null } as const
type Answers = { [C in keyof Requests]?: Awaited<ReturnType<Requests[C]>> }
const withProjects = (count: number): Answers => ({
  'auth:bootstrap': SIGNED_IN,
  'workspace:resolve': ok({ status: 'ready', me: me() }),
  'pipeline:list-projects': ok(Array.from({ length: count }, (_, at) => card(`Project ${at + 1}`))),
})

const browser = await chromium.launch({
  executablePath: findBrowser() ?? undefined,
  args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
})

/** Opens the built screens with these answers in place of the main process. Other requests fail. */
async function open(answers: Answers, path = ''): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
  const types: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' }
  await page.route('**/*', route => {
    const { pathname } = new URL(route.request().url())
    if (!extname(pathname) || pathname === '/favicon.ico') return route.fulfill({ status: 404 })
    return route.fulfill({ body: file('renderer', pathname), contentType: types[extname(pathname)] })
  })
  await page.addInitScript(`${file('page', 'page.js')}
    const answers = ${JSON.stringify(answers)}
    window.plovin = bridgeScript({
      invoke: async channel => answers[channel] ?? Promise.reject(new Error(channel)),
      send() {},
      on: () => () => {},
    }, 'linux')`)
  await page.goto(`http://page.invalid/index.html#${path}`)
  return page
}

/** From the page's first request to its first text or picture, at best: whatever else runs here only adds to it. */
async function timeToFirstPaint(page: Page): Promise<number> {
  const times: number[] = []
  while (times.length < LOADS) {
    await page.reload()
    times.push(
      await page.evaluate(
        () =>
          new Promise<number>(resolve => {
            new PerformanceObserver(list => {
              const paint = list.getEntriesByName('first-contentful-paint')[0]
              const [load] = performance.getEntriesByType('navigation')
              if (paint) resolve(paint.startTime - (load as PerformanceNavigationTiming).fetchStart)
            }).observe({ type: 'paint', buffered: true })
          }),
      ),
    )
  }
  return Math.min(...times)
}

/** Scrolls the list of projects by a row in each frame, and answers the times between the frames. */
async function scrollList(page: Page): Promise<number[]> {
  const last = page.getByRole('main').getByText(`Project ${LONG_LIST}`, { exact: true }).first()
  return last.evaluate(async (name, frames) => {
    let list = name.parentElement!
    while (list.scrollHeight <= list.clientHeight || getComputedStyle(list).overflowY === 'visible') {
      list = list.parentElement!
    }
    // Nobody scrolls before the page has come to rest after its first drawing.
    const rest = () => new Promise(resolve => requestIdleCallback(resolve))
    await rest()
    await new Promise(done => setTimeout(done, 100))
    await rest()
    const frame = () => new Promise<number>(requestAnimationFrame)
    const times: number[] = []
    for (let before = await frame(); times.length < frames; ) {
      list.scrollTop += 80
      const now = await frame()
      times.push(now - before)
      before = now
    }
    if (list.scrollTop < 80 * frames) throw new Error('The list is shorter than it should be.')
    return times
  }, FRAMES)
}

const TEMPLATE = {
  id: 'tpl_long',
  name: 'Everything',
  description: '',
  status: 'published',
  isDefault: true,
  builtIn: false,
  builtInKey: null,
  kind: 'linear',
  loop: null,
  stages: [...STANDARD, ...STANDARD].map((stage, at) => ({ ...stage, id: `stage_${at}` })),
  usage: { projectCount: 0, projects: [] },
  version: 1,
  createdAt: '2026-03-05T14:07:00Z',
  updatedAt: '2026-03-05T14:07:00Z',
  updatedBy: null,
} as const satisfies PipelineTemplate

/** What the slowest of some letters costs before it can be drawn, at best of several times. */
async function timeOfLetter(page: Page, field: string): Promise<number> {
  await page.getByRole('textbox', { name: field, exact: true }).focus()
  return page.evaluate(
    async ([letters, rounds]) => {
      const best = Array<number>(letters).fill(Infinity)
      for (let count = 0; count < rounds * letters; count++) {
        const start = performance.now()
        // What is typed by a hand arrives in the same way.
        document.execCommand('insertText', false, 'a')
        document.body.getBoundingClientRect()
        best[count % letters] = Math.min(best[count % letters]!, performance.now() - start)
        await new Promise(requestAnimationFrame)
        if (count % letters === letters - 1) document.execCommand('undo')
      }
      return Math.max(...best)
    },
    [20, LOADS] as const,
  )
}

/** The slowest letter in any field of a long template, also when its stages are drawn as a loop. */
async function typeInTemplate() {
  const page = await open({ ...withProjects(1), 'templates:list': ok([TEMPLATE]) }, '/templates')
  await page.getByRole('button', { name: 'Edit 07 · Testing' }).click()
  const times = [await timeOfLetter(page, 'Name'), await timeOfLetter(page, 'Stage name')]
  await page.getByRole('radio', { name: 'In a loop' }).click()
  return Math.max(...times, await timeOfLetter(page, 'Name'))
}

const scriptKb = firstScriptsKb()
const signInMs = await timeToFirstPaint(await open({ 'auth:bootstrap': SIGNED_OUT }))
const projectsMs = await timeToFirstPaint(await open(withProjects(12)))
const frameTimes = await scrollList(await open(withProjects(LONG_LIST)))
const droppedFrames = frameTimes.filter(time => time > FRAME_MS).length
const letterMs = await typeInTemplate()
await browser.close()

reportFigure('first script, compressed', {
  value: scriptKb,
  shown: `${scriptKb.toFixed(0)} kB`,
  goal: GOALS.scriptKb,
})
reportFigure('sign-in drawn', {
  value: signInMs,
  shown: `${signInMs.toFixed(0)} ms`,
  goal: GOALS.firstPaintMs,
})
reportFigure('projects drawn', {
  value: projectsMs,
  shown: `${projectsMs.toFixed(0)} ms`,
  goal: GOALS.firstPaintMs,
})
reportFigure(`list of ${LONG_LIST} scrolling, frames dropped`, {
  value: droppedFrames,
  shown: `${droppedFrames} of ${FRAMES}`,
  goal: GOALS.droppedFrames,
})
reportFigure(`a letter in a template of ${TEMPLATE.stages.length} stages`, {
  value: letterMs,
  shown: `${letterMs.toFixed(1)} ms`,
  goal: GOALS.letterMs,
})
