/*
 * Renders the whole app in a browser on top of a fake bridge, and checks what the stage screens
 * share: unknown stages, failed loads, lost connections, counted time and refreshing. Each test
 * starts on stage 1 of a project, replaces the answers of single channels, then works the page by
 * roles and visible texts. What the app asked for is read back from the recorded calls. Answers
 * have to be set before the step that makes the app ask. Tests that cut the connection register
 * its return first, so it comes back even when they fail.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../ui/kit/tokens.css'
import { answer, callsOf, push } from '../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../for-tests/project-screen'
import { projectOf, stagesOf } from '../projects/pipeline/for-tests'
import { App } from '../ui/app/app'
import { router } from '../ui/app/router'
import { view05 } from './build-plan/for-tests'
import { review as review07 } from './checks/for-tests'
import { view01, view02 } from './for-tests'
import { notStarted as notStarted03 } from './identity/for-tests'
import { failed as stopped06 } from './implementation/for-tests'
import { interrupted as cutOff10, failed as failed10, ready as ready10 } from './release/for-tests'
import { notStarted as notStarted04 } from './screen-flow/for-tests'
import { live as live08, talked as talked08 } from './test-deploy/for-tests'
import { review as review09 } from './validation/for-tests'

/**
 * The exact match matters, as labels contain each other: "Retry" would otherwise also find "Retry
 * from failed step".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

// Only the project is answered here. A test that needs the state of a stage answers that channel
// itself.
beforeEach(() =>
  openProjectScreen('/pipeline/stage/1', { 'pipeline:get-project': () => ok(projectOf(stagesOf([]))) }),
)

// Three ways to have no screen. "abc" becomes NaN, which is shown as 00; 11 is a number that no
// stage has; stage 3 exists and keeps its name in the title, but its kind has no screen.
test.each([
  ['/pipeline/stage/abc', 'Stage 00', 'This project has no such stage.'],
  ['/pipeline/stage/11', 'Stage 11', 'This project has no such stage.'],
  ['/pipeline/stage/3', '03 · Visual identity', 'This stage’s screen comes next.'],
])('%s says what is missing, and leads back', async (path, title, text) => {
  // A kind that only a newer version knows.
  const stages = stagesOf([], { 3: { kind: 'research' as never } })
  // The odd kind is set in all three cases, but matters only to the last: the first two find no
  // stage at all.
  answer({ 'pipeline:get-project': () => ok(projectOf(stages)) })
  await router.navigate(path)
  await render(<App />)
  await expect.element(page.getByRole('heading', { name: title })).toBeVisible()
  await expect.element(page.getByText(text)).toBeVisible()
  await page.getByRole('link', { name: 'Back to the pipeline' }).click()
  // Polled, because the router may still be navigating when the click returns.
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline')
})

test('a stage that can’t be loaded is asked for again', async () => {
  answer({ 'pipeline:stage01-state': () => refused('The Pipeline API didn’t answer.') })
  await render(<App />)
  await expect.element(page.getByRole('alert')).toHaveTextContent('The Pipeline API didn’t answer.')
  answer({ 'pipeline:stage01-state': () => ok(view01()) })
  await button('Try again').click()
  await expect.element(button('Start stage 01')).toBeVisible()
  // The second argument is true when the state is asked for anew, which is what trying again has
  // to do. Only the last call counts, since loading the screen has asked before.
  expect(callsOf('pipeline:stage01-state').at(-1)).toEqual(['prj_tidewatch', true])
})

// Here the project itself fails, so no stage screen is mounted yet. That is why the state of stage
// 01 is answered only for the second attempt.
test('a project that can’t be loaded is asked for again on its stage', async () => {
  answer({ 'pipeline:get-project': () => refused('The Pipeline API didn’t answer.') })
  await render(<App />)
  await expect.element(page.getByRole('alert')).toHaveTextContent('The Pipeline API didn’t answer.')
  answer({
    'pipeline:get-project': () => ok(projectOf(stagesOf([]))),
    'pipeline:stage01-state': () => ok(view01()),
  })
  await button('Try again').click()
  await expect.element(button('Start stage 01')).toBeVisible()
})

/**
 * Sends the app the event by which it learns that the services went away or came back.
 */
const connect = (online: boolean) =>
  push('connectivity:changed', { online, since: 0, nextCheckAt: null, checking: false })

// Checks both directions without a reload: the button has to follow the connection down and up
// again.
test('a stage isn’t started while the services are away', async () => {
  onTestFinished(() => connect(true))
  answer({ 'pipeline:stage01-state': () => ok(view01()) })
  await render(<App />)
  await expect.element(button('Start stage 01')).toBeEnabled()
  connect(false)
  await expect.element(button('Start stage 01')).toBeDisabled()
  connect(true)
  await expect.element(button('Start stage 01')).toBeEnabled()
})

// Each row has a stage, a state in which something leads on, and the label of that button. The
// button must be enabled first, or being disabled later would prove nothing about the connection.
test.each([
  [6, { 'pipeline:stage06-state': () => ok(stopped06) }, 'Retry'],
  [7, { 'stage07:state': () => ok(review07) }, 'Create fix tasks'],
  [8, { 'stage08:state': () => ok(talked08) }, 'Deploy the changes'],
  [9, { 'stage09:state': () => ok(review09) }, 'Fix with Claude Code'],
  [10, { 'stage10:state': () => ok(failed10) }, 'Retry from failed step'],
])('what leads on in stage %i waits for the services, too', async (number, state, leads) => {
  onTestFinished(() => connect(true))
  // The step log and the screenshot are answered for each row, so that the rows need to name only
  // their state.
  answer({ ...state, 'stage10:step-log': () => ok([]), 'stage09:screenshot': () => ok(null) })
  await router.navigate(`/pipeline/stage/${number}`)
  await render(<App />)
  await expect.element(button(leads)).toBeEnabled()
  connect(false)
  await expect.element(button(leads)).toBeDisabled()
  await expect.element(button(leads)).toHaveAttribute('title', 'Needs an internet connection')
})

test.each([
  [2, { 'pipeline:stage02-state': () => ok(view02()) }, 'Generate features'],
  [3, { 'pipeline:stage03-state': () => ok(notStarted03) }, 'Generate directions'],
  [4, { 'pipeline:stage04-state': () => ok(notStarted04) }, 'Generate screen flow'],
  [5, { 'pipeline:stage05-state': () => ok(view05()) }, 'Plan phases'],
])(
  'stage %i can’t be begun from its top bar either while the services are away',
  async (number, state, begins) => {
    onTestFinished(() => connect(true))
    answer(state)
    await router.navigate(`/pipeline/stage/${number}`)
    await render(<App />)
    // The page can hold a second button with the same label. The first in document order is taken
    // for the one in the top bar.
    const inTopBar = button(begins).first()
    await expect.element(inTopBar).toBeEnabled()
    connect(false)
    await expect.element(inTopBar).toBeDisabled()
  },
)

test('production can be put back while the services are away, also by whoever only comes then', async () => {
  onTestFinished(() => connect(true))
  // `anew` tells the two kinds of request apart: the remembered state is answered, while a fresh
  // one is refused as a network error. So the screen has only the remembered state to work with.
  answer({
    'stage10:state': (_, anew) => (anew ? refused('The services are away.', 'network_error') : ok(cutOff10)),
    'stage10:step-log': () => ok([]),
    'stage10:cancel': () => ok(cutOff10),
  })
  await router.navigate('/pipeline/stage/10')
  await render(<App />)
  connect(false)
  await button('Put 4f2a91c back').click()
  expect(callsOf('stage10:cancel')).toEqual([['prj_tidewatch']])
  // Only a fresh request brings the ready state, so the last expectation holds only if the screen
  // asks anew once the services are back.
  answer({ 'stage10:state': (_, anew) => ok(anew ? ready10 : cutOff10) })
  connect(true)
  await expect.element(button('Deploy to production')).toBeEnabled()
})

// The dialog is opened while online and stays open when the connection goes, so its button has to
// react by itself and say why.
test('an approval that was asked for before the services went waits for them', async () => {
  onTestFinished(() => connect(true))
  answer({ 'stage08:state': () => ok(live08) })
  await router.navigate('/pipeline/stage/8')
  await render(<App />)
  await button('Approve test deployment').click()
  const dialog = page.getByRole('dialog')
  const approve = dialog.getByRole('button', { name: 'Approve', exact: true })
  await expect.element(approve).toBeEnabled()
  connect(false)
  await expect.element(approve).toBeDisabled()
  await expect.element(dialog.getByText('Needs an internet connection.')).toBeVisible()
})

test('the time that is spent on a stage counts, and not the time that it is only open', async () => {
  // setTimeout stays real, so that the waiting of the expectations still works while intervals and
  // the clock are moved by hand.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  // Makes the result independent of whether the test browser's window really has the focus.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  answer({ 'pipeline:stage01-state': () => ok(view01()) })
  const screen = await render(<App />)
  await expect.element(button('Start stage 01')).toBeVisible()
  vi.advanceTimersByTime(60_000)
  expect(callsOf('metrics:activity')).toEqual([['prj_tidewatch', 1, 60, 'wks_halden_works']])
  vi.advanceTimersByTime(600_000)
  window.dispatchEvent(new KeyboardEvent('keydown'))
  vi.advanceTimersByTime(10_000)
  await screen.unmount()
  // Adds up the third argument, the seconds, so it doesn't matter how they are split over calls.
  // The first minute gives 60; of the 600 seconds without input and the 10 after the key press,
  // only 65 more count, which makes 125.
  const seconds = callsOf('metrics:activity').map(([, , counted]) => counted as number)
  expect(seconds.reduce((sum, each) => sum + each, 0)).toBe(125)
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a window that only stands open shows what colleagues do, and begins nothing that waits in the queue', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  // Two counters: `looks` for the state of the stage, `asked` for the project, whose status
  // decides whether the stage is read again.
  const looks = () => callsOf('pipeline:stage01-state').length
  const asked = () => callsOf('pipeline:get-project').length
  const stands = (status: 'queued' | 'running') =>
    answer({ 'pipeline:get-project': () => ok(projectOf(stagesOf([], { 1: { status } }))) })
  answer({ 'pipeline:stage01-state': () => ok(view01()) })
  await render(<App />)
  await expect.element(button('Start stage 01')).toBeVisible()
  // Loading has already made calls, so later counts are compared with these.
  const before = { looks: looks(), asked: asked() }
  stands('queued')
  vi.advanceTimersByTime(15_000)
  await expect.poll(asked).toBeGreaterThan(before.asked)
  // That something doesn't happen can't be polled for. These 100 real milliseconds give a wrong
  // request the time to show up.
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(looks()).toBe(before.looks)
  stands('running')
  vi.advanceTimersByTime(15_000)
  // Once the stage is running, the open window reads its state again, exactly once in this
  // interval.
  await expect.poll(looks).toBe(before.looks + 1)
})
