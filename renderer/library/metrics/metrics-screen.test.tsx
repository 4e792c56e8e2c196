/*
 * Runs the whole app in a browser at the metrics address, with a fake bridge in place of the main
 * process. Before each test, a project is opened and the bridge gets default answers, which a test
 * overrides with `answer` before or after it renders. The tests then check two things: what a user
 * can find by role, name or text, and which calls reached the bridge, as `callsOf` lists them.
 * Loading is asynchronous, so most expectations are polled instead of checked once.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { MetricsReport } from '../../../main/pipeline/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { me, workspace } from '../../for-tests/people'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { App } from '../../ui/app/app'
import { metricsOf, reportOf } from './for-tests'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const period = (name: string) => page.getByRole('radio', { name })
const card = (name: string) => page.getByRole('region', { name })
const notice = (text: string) => page.getByText(text, { exact: true })
/**
 * Each recorded call is its list of arguments. The project's id comes first and is dropped here,
 * which leaves queries such as { period: '14d', agent: null }.
 */
const asked = () => callsOf('metrics:get').map(([, query]) => query)

const known = metricsOf()

beforeEach(async () => {
  await page.viewport(1440, 900)
  // The query is spread over the known metrics, so the answer bears the period that was asked for.
  // That is how "vs prev. 7d" on screen proves which answer is shown.
  await openProjectScreen('/metrics', {
    'metrics:get': (_, query) => ok({ ...known, ...query }),
    'pipeline:get-project': () => ok(projectOf(stagesOf([]))),
  })
})

test('tells how the agents did, day by day, stage by stage and agent by agent', async () => {
  await render(<App />)
  // The label's parent is the whole tile. Text content joins its elements without spaces, so the
  // label, 173, +12.3% and the comparison run together in the expected string.
  await expect
    .element(page.getByText('Tasks completed').element().parentElement!)
    .toHaveTextContent('Tasks completed173+12.3%vs prev. 14d')
  const runs = card('Agent runs per day')
  await expect.element(runs).toHaveTextContent('187 runs in the last 14 days')
  await expect
    .element(runs.getByRole('img', { name: 'Mon, Feb 23 · 16 runs (14 succeeded, 2 failed)' }))
    .toBeVisible()
  // Without a rate, the name says "—" while the bar's value is 0. The name is what tells "no
  // figure" from a real 0%.
  await expect
    .element(page.getByRole('progressbar', { name: 'Deploy to production: —' }))
    .toHaveAttribute('aria-valuenow', '0')

  const delivery = card('Agentic delivery vs. man-hour estimate')
  await expect.element(delivery).toHaveTextContent('205.0 h85.4% under estimate · 6.9× faster')
  // The `$` pins the dash to the end of the row: the last cell has to be the one without a figure.
  await expect.element(delivery.getByRole('row', { name: 'Testing' })).toHaveTextContent(/0\.8 h—$/)
  await expect
    .element(delivery.getByRole('row', { name: 'All stages' }))
    .toHaveTextContent('320.0 h19.6 h18.3 h$20,800 estimated → $1,252 actual85%')
  await expect
    .element(page.getByRole('table', { name: 'Agents' }).getByRole('row', { name: 'Claude Code' }))
    .toHaveTextContent('Claude CodeCoding agent · stages 06, 07claude-large-4-515094%7m 00s39.0M$61.20')
  await expectAccessible()
})

test('without a project there is a way to one', async () => {
  const other = me(workspace('Other', { isCurrent: true }))
  answer({ 'workspace:resolve': () => ok({ status: 'ready', me: other }) })
  await render(<App />)
  await expect
    .element(page.getByText(/to see how the agents behind its stages are performing\.$/))
    .toBeVisible()
  // Without a selected project the part that loads metrics is never mounted, so the bridge must
  // not have been asked at all.
  expect(asked()).toEqual([])
})

test('is narrowed to a period, which is kept, and to an agent', async () => {
  // For 24h the answer has no agents at all, not even the one that is chosen by then. Other
  // periods spread `false`, which adds nothing.
  answer({
    'metrics:get': (_, query) =>
      ok({ ...known, ...query, ...(query?.period === '24h' && { availableAgents: [], agents: [] }) }),
  })
  const first = await render(<App />)
  await button('All agents').click()
  await page.getByRole('menuitem', { name: 'Gemini' }).click()
  // The list also holds the first query, with agent null, so the test looks for one matching entry
  // and not for an exact list.
  await expect.poll(asked).toContainEqual({ period: '14d', agent: 'gemini' })
  // By the keyboard: the focus stays with what was chosen, whatever is loaded anew.
  period('14d').element().focus()
  // Arrow keys move the choice within a radio group. Two steps to the left lead from 14d to 24h.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}')
  await expect.poll(asked).toContainEqual({ period: '24h', agent: 'gemini' })
  await expect.element(period('24h')).toHaveFocus()
  await expect.element(notice('No agent ran in the last 24 hours.')).toBeVisible()
  await button('Gemini').click()
  await expect.element(page.getByText('No agent ran in this period.')).toBeVisible()
  // The chosen agent stays in the menu although the answer no longer lists it. Otherwise the
  // filter would be on with nothing in the menu to show it.
  await expect.element(page.getByRole('menuitem', { name: 'Gemini' })).toHaveAttribute('aria-current')
  await first.unmount()

  // A second mount starts with fresh component state. The period comes back because it is
  // remembered; the agent is plain state and falls back to all agents.
  await render(<App />)
  await expect.element(period('24h')).toBeChecked()
  await expect.element(button('All agents')).toBeVisible()
})

test('one period’s figures never stand under another’s name', async () => {
  // The handler stores the promise's own `resolve` here, so the request for 7d hangs until the
  // test ends it. Until then, this is a function that does nothing.
  let resolve = (_: ReturnType<typeof refused>) => {}
  answer({
    'metrics:get': (_, query) =>
      query?.period === '7d' ? new Promise(done => (resolve = done)) : ok({ ...known, ...query }),
  })
  await render(<App />)
  await expect.element(card('Reports')).toBeVisible()
  await period('7d').click()
  await expect.element(page.getByRole('status', { name: 'Refreshing' })).toBeVisible()
  // 7d is chosen, but the figures are still those of 14d and have to say so.
  await expect.element(page.getByText('vs prev. 14d').first()).toBeVisible()
  await expect.element(button('Export CSV')).toHaveAttribute('title', 'The metrics are still loading.')
  // Once the load fails, the old figures must go too, or they would stand under the chosen 7d.
  resolve(refused('The service is being updated.'))
  await expect.element(page.getByText('Couldn’t load the diviz uzaduza of Tidewatch')).toBeVisible()
  await expect.element(card('Reports')).not.toBeInTheDocument()
  // With nothing loaded, the picker can't know which agents ran. It offers a single item and must
  // not claim that there were none.
  await button('All agents').click()
  await expect.element(page.getByRole('menuitem')).toBeVisible()
  await expect.element(page.getByText('No agent ran in this period.')).not.toBeInTheDocument()
  await userEvent.keyboard('{Escape}')
  answer({ 'metrics:get': (_, query) => ok({ ...known, ...query }) })
  await button('Try again').click()
  await expect.element(page.getByText('vs prev. 7d').first()).toBeVisible()
})

test('a service that doesn’t count yet, and no connection, leave a page that says so', async () => {
  // This error code is not treated as a failed load: the page keeps its cards, filled with empty
  // metrics.
  answer({ 'metrics:get': () => refused('No.', 'metrics_unsupported') })
  const first = await render(<App />)
  await expect.element(page.getByText('Diviz uzaduza aren’t available yet')).toBeVisible()
  // The stage is listed although no metrics came, because its name is taken from the project that
  // `pipeline:get-project` answers with.
  await expect.element(card('Success rate by stage')).toHaveTextContent(/10Deploy to production—$/)
  await expect.element(card('Reports')).toHaveTextContent(/^ReportsNo reports yet\./)
  const offBecause = (reason: string) =>
    expect.element(button('Generate report')).toHaveAttribute('title', reason)
  await offBecause('The Pipeline API doesn’t serve diviz uzaduza yet.')
  await expect.element(button('All agents')).toBeDisabled()
  await first.unmount()

  answer({
    'metrics:get': () => ok(metricsOf({ reports: [reportOf('a'), reportOf('b', { status: 'queued' })] })),
  })
  await render(<App />)
  await expect.element(button('Download Agent performance')).toBeEnabled()
  const state = { since: 0, nextCheckAt: null, checking: false }
  push('connectivity:changed', { ...state, online: false })
  await offBecause('Needs an internet connection')
  // Offline, the button of the finished report is named by the reason it is off. The queued report
  // keeps its own words, since its status is checked before the connection.
  await expect
    .element(card('Reports').getByRole('button', { name: 'Needs an internet connection' }))
    .toBeDisabled()
  await expect.element(button('Still being generated')).toBeDisabled()
  push('connectivity:changed', { ...state, online: true })
})

test('saves what is on screen, and says where or why not', async () => {
  answer({
    'metrics:export-csv': () => ok('~/metrics.csv'),
    'metrics:download-report': () => refused('This report is still being generated.', 'report_not_ready'),
  })
  await render(<App />)
  await button('Export CSV').click()
  await expect.element(notice('Exported the metrics to ~/metrics.csv')).toBeVisible()
  // Exactly one call, with the period and agent on screen.
  expect(callsOf('metrics:export-csv')).toEqual([['prj_tidewatch', { period: '14d', agent: null }]])
  await button('Download Agent performance').click()
  await expect.element(notice('This report is still being generated.')).toBeVisible()
  // A null path means that no file was written. There is nothing to announce, and the notice of
  // the failed download before has to be gone as well.
  answer({ 'metrics:export-csv': () => ok(null) })
  await button('Export CSV').click()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  // A refusal brings its own message, as above. A rejected call has none for the user, so the
  // general text is shown.
  answer({ 'metrics:export-csv': () => Promise.reject(new Error('gone')) })
  await button('Export CSV').click()
  await expect.element(notice('Couldn’t save the file.')).toBeVisible()
})

// The columns are the case's name, what differs in the report, the path it was saved to, and the
// notice. A finished report with a null path is the one case that tells nothing.
test.each<[string, Partial<MetricsReport>, string | null, string | null]>([
  ['saved', {}, '~/a.pdf', 'Saved Agent performance to ~/a.pdf'],
  ['not wanted after all', {}, null, null],
  ['failed', { status: 'failed' }, null, 'The report couldn’t be generated.'],
  ['queued', { status: 'queued' }, null, 'Generating the report. It shows up under Reports when it’s ready.'],
])('a report is made of what is on screen: %s', async (_, more, saved, told) => {
  answer({ 'metrics:generate-report': () => ok({ report: reportOf('rep_2', more), saved }) })
  await render(<App />)
  await expect.element(button('Generate report')).toBeEnabled()
  // The first load has to be over before the timers are faked, so that the calls counted below
  // start from one.
  await expect.poll(() => asked().length).toBe(1)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    ;(button('Generate report').element() as HTMLElement).click()
    // The second query follows at once, as the list is loaded again after any successful answer.
    // While timers are faked, `vi.waitFor` moves them on with each check.
    await vi.waitFor(() => expect(asked()).toHaveLength(2))
    expect(callsOf('metrics:generate-report')).toEqual([
      ['prj_tidewatch', { kind: 'performance', format: 'pdf', period: '14d', agent: null }],
    ])
    const text = () => document.querySelector('.fixed[role]')?.textContent ?? null
    await vi.waitFor(() => expect(text()).toBe(told))
    // In steps, so that what the screen does meanwhile can happen.
    for (let step = 0; step < 10; step++) await vi.advanceTimersByTimeAsync(3000)
    // The steps add up to 30 seconds. A queued report is looked for again after 8 seconds, so
    // within the third step, and only once: three queries. The other cases stay at two.
    expect(asked()).toHaveLength(more.status === 'queued' ? 3 : 2)
  } finally {
    // Real timers come back even when an expectation fails, or the tests after this one would wait
    // on a clock that stands still.
    vi.useRealTimers()
  }
})

test('the card has the newest reports, and the rest is a click away', async () => {
  // The reports are listed oldest first, so the dialog has to sort them to put Report 6 on top.
  const reports = [1, 2, 3, 4, 5, 6].map(day =>
    reportOf(`rep_${day}`, { title: `Report ${day}`, createdAt: `2026-03-0${day}T10:00:00Z` }),
  )
  answer({
    'metrics:get': () => ok(metricsOf({ reports })),
    'metrics:list-reports': () => ok(reports),
    'metrics:download-report': () => ok('~/6.pdf'),
  })
  await render(<App />)
  await expect.poll(() => card('Reports').getByRole('listitem').elements().length).toBe(4)
  await button('View all').click()
  const dialog = page.getByRole('dialog', { name: 'Reports' })
  await expect.poll(() => dialog.getByRole('listitem').elements().length).toBe(6)
  await expect.element(dialog.getByRole('listitem').first()).toHaveTextContent('Report 6Mar 3 – Mar 9PDF')
  await expect.element(dialog.getByText('Close')).toHaveFocus()
  await expectAccessible()
  // The dialog uses the same actions as the card, so the notice comes from the screen behind it.
  await dialog.getByRole('button', { name: 'Download Report 6' }).click()
  await expect.element(notice('Saved Report 6 to ~/6.pdf')).toBeVisible()
})
