/*
 * Runs the whole app in a browser page and checks the list of runs from outside: what the rows
 * say, which address is shown and what was asked over the bridge. Before each test, the app is put
 * at `/runs` with one finished run and one known project. A test then swaps single answers,
 * renders the app and acts on it through roles and names, as a user would. An answer has to be
 * swapped before the click or event that asks for it, and its effect has to be awaited, since
 * requests are answered asynchronously.
 */
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { Run } from '../../../main/session/records'
import type { RunQuery } from '../../../main/session/service/runs'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { loopOf, projectOf, runOf, stagesOf } from '../../projects/pipeline/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'

/**
 * A finished run of stage 7 that nobody started, unless `more` says otherwise: it is spread last
 * and so wins. Being done, it doesn't set off the regular reloading that queued and running runs
 * cause.
 */
const run = (number: number, more: Partial<Run> = {}) =>
  runOf(7, { id: `run_${number}`, number, status: 'done', triggeredBy: null, ...more })
const pageOf = (runs: Run[], nextCursor: string | null = null) => ok({ runs, nextCursor })
const connection = (online: boolean) =>
  push('connectivity:changed', { online, since: 0, nextCheckAt: null, checking: false })

/** An answer that comes when the test says so. */
function held() {
  // The executor of a promise runs at once, so `done` has taken the place of this empty function
  // before the object below is built. That object copies the value of `resolve`, and a later
  // assignment wouldn't reach it.
  let resolve = (_: ReturnType<typeof pageOf>) => {}
  const promise = new Promise<ReturnType<typeof pageOf>>(done => {
    resolve = done
  })
  return { promise, resolve }
}
/**
 * Looks up the last request on each call, so that polling it moves on to a newer request as soon
 * as there is one.
 */
const asked = () => callsOf('pipeline:list-runs').at(-1)![0] as RunQuery

const table = page.getByRole('table', { name: 'Runs' })
const row = (name: string) => table.getByRole('row', { name })
const button = (name: string) => page.getByRole('button', { name })
const status = (name: string) => page.getByRole('radio', { name })
const list = (name: string) => page.getByRole('combobox', { name })
/**
 * The query belongs to it, because the filters by project and stage are kept there.
 */
const address = () => router.state.location.pathname + router.state.location.search

beforeEach(async () => {
  await page.viewport(1440, 900)
  // Any project but this one is refused, which is what makes `prj_gone` a deleted project in the
  // first test.
  await openProjectScreen('/runs', {
    'pipeline:list-runs': () => pageOf([run(9)]),
    'pipeline:get-project': id =>
      id === 'prj_tidewatch'
        ? ok(projectOf(stagesOf([])))
        : refused('There is no such project.', 'not_found'),
  })
})

test('tells of each run, and leads to its stage', async () => {
  // Built from local parts, so that the row reads 14:07 in every time zone. Months count from 0,
  // so 2 is March. The duration below is 187 s, which is 3 × 60 + 7 and reads "3m 07s".
  const startedAt = new Date(2026, 2, 5, 14, 7).toISOString()
  answer({
    'pipeline:list-runs': () =>
      pageOf([
        run(3, {
          startedAt,
          durationMs: 187_000,
          cost: { amount: 1.5, currency: 'USD' } as Run['cost'],
          triggeredBy: 'mbr_ines1234',
        }),
        run(2, {
          status: 'failed',
          error: { code: null, message: 'The tests found 3 errors.' },
          trigger: 'auto',
        }),
        run(1, { projectId: 'prj_gone', cost: { amount: 0, currency: 'USD' } as Run['cost'] }),
      ]),
  })
  await render(<App />)
  await expect
    .element(row('Run #3'))
    .toHaveTextContent('Tidewatch07 · Testing · Run #3DoneMar 5, 2026 14:073m 07sUS$1.50Ines Moreau')
  await expect.element(row('Run #2')).toHaveTextContent(/Failed.*Automatically$/)
  await expect.element(row('Run #2').getByTitle('The tests found 3 errors.')).toBeVisible()
  // The three dashes are the duration, the cost and who started it: a cost of 0 is shown like one
  // that isn't known.
  await expect.element(row('Run #1')).toHaveTextContent(/^Deleted project07 · Run #1.*———$/)
  // Its project can't be loaded, so the stage has no name and the row has no button.
  expect(row('Run #1').getByRole('button').elements()).toEqual([])
  await expectAccessible()

  await row('Run #3').getByRole('button').click()
  await expect.poll(address).toBe('/pipeline/stage/7')
})

test('is narrowed by project, stage and status', async () => {
  await render(<App />)
  // This filter takes in the queued runs too, as the request shows.
  await status('Running').click()
  await expect.poll(asked).toMatchObject({ status: ['queued', 'running'], limit: 50 })
  await list('Stage').selectOptions('Stage 04')
  await expect.poll(address).toBe('/runs?stage=4')
  await list('Project').selectOptions('Tidewatch')
  // Choosing a project takes `stage=4` out of the address: the stage has to be chosen again, now
  // by the names of that project's stages.
  await expect.poll(address).toBe('/runs?project=prj_tidewatch')
  answer({ 'pipeline:list-runs': () => pageOf([]) })
  await list('Stage').selectOptions('07 · Testing')
  await expect.poll(asked).toMatchObject({ projectId: 'prj_tidewatch', stage: 7 })
  await expect.element(page.getByText('No runs match these filters')).toBeVisible()

  await status('All').click()
  await list('Project').selectOptions('All projects')
  await expect.poll(address).toBe('/runs')
  await expect.element(page.getByText('No runs yet')).toBeVisible()
})

test('who comes back to the window sees how the runs stand now, and stays on the page they had read on to', async () => {
  // The cursor tells the pages apart: without one, run 9 is answered, and with one, run 8. The
  // next cursor `on` keeps the button for more in place.
  answer({
    'pipeline:list-runs': ({ cursor } = {}) => pageOf([run(cursor ? 8 : 9, { status: 'running' })], 'on'),
  })
  await render(<App />)
  await expect.element(row('Run #9')).toHaveTextContent(/Running/)
  answer({ 'pipeline:list-runs': ({ cursor } = {}) => pageOf([run(cursor ? 8 : 9)], 'on') })
  window.dispatchEvent(new Event('focus'))
  await expect.element(row('Run #9')).toHaveTextContent(/Done/)
  await button('Load more').click()
  await expect.element(row('Run #8')).toBeVisible()
  // Both the new run and the new cursor would show if the first page were loaded again: run 10
  // would appear, and run 8 would go, as its page follows the cursor `on`.
  answer({ 'pipeline:list-runs': () => pageOf([run(10)], 'another') })
  window.dispatchEvent(new Event('focus'))
  await expect.element(row('Run #8')).toBeVisible()
  expect(row('Run #10').elements()).toEqual([])
})

test('a page that comes after the filter has changed is dropped', async () => {
  const late = held()
  answer({
    'pipeline:list-runs': query => {
      // Tells the two lists apart by the status asked for. Without the filter, `status` is
      // undefined and the pages are run 9 and then the held one. With it, they are run 5 and then
      // run 4.
      const failed = query?.status?.[0] === 'failed'
      if (!query?.cursor) return pageOf([run(failed ? 5 : 9)], failed ? 'failed' : 'all')
      return failed ? pageOf([run(4)], 'more') : late.promise
    },
  })
  await render(<App />)
  // This request stays open until `late` is resolved further down.
  await button('Load more').click()
  await status('Failed').click()
  await expect.element(row('Run #5')).toBeVisible()
  // The page still on its way belongs to the other filter, so it doesn't keep this list from
  // loading its own.
  await button('Load more').click()
  await expect.element(row('Run #4')).toBeVisible()
  // Comes when the later pages in the state are those of the failed runs. Run 8 must neither
  // replace them nor be added to them.
  late.resolve(pageOf([run(8)]))
  await late.promise
  await status('All').click()
  await expect.element(row('Run #9')).toBeVisible()
  await status('Failed').click()
  await expect.element(row('Run #5')).toBeVisible()
  await expect.element(row('Run #8')).not.toBeInTheDocument()

  // One that can't be had changes nothing, and can be asked for again.
  answer({ 'pipeline:list-runs': () => refused('No.') })
  await button('Load more').click()
  // Waits until the refused request has gone out. Were the answer swapped earlier, the click could
  // get run 3 at once and the refusal would go untested.
  await expect.poll(asked).toMatchObject({ cursor: 'more' })
  answer({ 'pipeline:list-runs': () => pageOf([run(3)]) })
  await button('Load more').click()
  await expect.element(row('Run #3')).toBeVisible()
  // The row of headings and the runs 5, 4 and 3: the refusal lost none, and the second attempt
  // added its page once.
  expect(table.getByRole('row').elements()).toHaveLength(4)
})

test('tells other applications of this week only what is true of all runs', async () => {
  const now = new Date().toISOString()
  answer({
    'pipeline:list-runs': query =>
      pageOf([run(9, { finishedAt: now }), ...(query?.status ? [] : [run(8, { finishedAt: now })])]),
  })
  // What was told last. Each publication carries the whole highlight and list, so earlier ones
  // needn't be looked at.
  const told = () => callsOf('ecosystem:update').at(-1)![0] as { highlight: string; recent: { id: string }[] }
  await render(<App />)
  await expect.poll(told).toMatchObject({ highlight: '2 execuções nesta semana' })
  await status('Done').click()
  await expect.element(row('Run #8')).not.toBeInTheDocument()
  // The filtered list holds just run 9, yet the count stays at the 2 of the full list. Run 8 also
  // stays among the recent ones.
  expect(told().highlight).toBe('2 execuções nesta semana')
  expect(
    told()
      .recent.slice(0, 2)
      .map(({ id }) => id),
  ).toEqual(['run_9', 'run_8'])
})

test('shows what it knows, and can be asked again after a failure', async () => {
  answer({ 'pipeline:list-runs': () => refused('The service is being updated.', 'unavailable') })
  const first = await render(<App />)
  await expect.element(page.getByText('The service is being updated.')).toBeVisible()
  answer({ 'pipeline:list-runs': () => refused('Still being updated.', 'unavailable') })
  await button('Try again').click()
  await expect.element(page.getByText('Still being updated.')).toBeVisible()
  connection(false)
  await expect.element(page.getByText('Waiting for the connection…')).toBeVisible()
  answer({ 'pipeline:list-runs': () => pageOf([run(9)], 'more') })
  // Nothing is clicked here: being online again is enough for the runs to be loaded.
  connection(true)
  await expect.element(row('Run #9')).toBeVisible()
  connection(false)
  await expect.element(button('Load more')).toBeDisabled()
  connection(true)
  await first.unmount()

  // With the request held open, run 9 can only come from what the first rendering had loaded. It
  // gives way once the answer is there.
  const fresh = held()
  answer({ 'pipeline:list-runs': () => fresh.promise })
  await render(<App />)
  await expect.element(row('Run #9')).toBeVisible()
  fresh.resolve(pageOf([run(10)]))
  await expect.element(row('Run #10')).toBeVisible()
  await expect.element(row('Run #9')).not.toBeInTheDocument()
})

test('a run of an earlier iteration opens by itself: its stage has begun anew', async () => {
  answer({
    'pipeline:list-runs': () =>
      pageOf([run(4, { iteration: 2 }), run(3, { iteration: 1 }), run(2, { iteration: 1, stageNumber: 0 })]),
    'pipeline:get-project': () => ok(loopOf(stagesOf([]))),
    'pipeline:get-run-logs': id =>
      ok({ lines: [{ seq: 1, stream: 'stdout', text: `Said in ${id}`, ts: '' }], truncated: false }),
  })
  await render(<App />)
  await expect.element(row('Run #4')).toHaveTextContent('07 · Testing · Run #4 · Iteration 2')
  for (const [name, stage] of [
    ['Run #3', '07 · Testing'],
    ['Run #2', 'Removed stage'],
  ] as const) {
    await row(name).getByRole('button').click()
    const dialog = page.getByRole('dialog', { name })
    await expect.element(dialog.getByText(`${stage} · Iteration 1`)).toBeVisible()
    // The last character of "Run #3" gives `run_3`, the id that `run` makes. This holds for
    // numbers of one digit.
    await expect.element(dialog.getByText(`Said in run_${name.at(-1)}`)).toBeVisible()
    await dialog.getByRole('button', { name: 'Close' }).click()
  }
  await row('Run #4').getByRole('button').click()
  await expect.poll(address).toBe('/pipeline/stage/7')
})
