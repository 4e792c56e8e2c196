/*
 * Runs the whole app in a browser against a fake bridge and checks the pipeline's screen by what a
 * user can see and press. Before each test the bridge gets a full set of plain answers, and a test
 * replaces those that matter to it, either through `open` or later with `answer`. An answer that
 * is changed midway counts from the next call on, so it is set before the click, tick or event
 * that leads to that call. What the app has sent is read back with `callsOf`. Storage and the
 * router are shared by all tests, which is why both are reset first.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import { inIntegrations } from '../../../common/way-on'
import type { Project, RunCheck, StageStatus } from '../../../main/session/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, resetBridge } from '../../for-tests/fake-bridge'
import { card, HALDEN, me, SIGNED_IN } from '../../for-tests/people'
import { ok, refused } from '../../for-tests/project-screen'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { rememberSelectedProject } from '../../ui/session'
import { BUILT_IN_STANDARD } from '../template-model'
import { loopOf, projectOf, runOf, stagesOf } from './for-tests'

/**
 * A string matches any part of a name here, so "Resume" also finds "Resume pipeline". Groups are
 * matched exactly.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name })
const group = (name: string) => page.getByRole('group', { name, exact: true })
/**
 * Polls, as the router may still be on its way when a click has returned.
 */
const expectPath = (path: string) => expect.poll(() => router.state.location.pathname).toBe(path)

/**
 * The statuses of the stages from the first on: `done(3, 'running')` gives three times "done" and
 * then "running", which puts stage 4 at work.
 */
const done = (count: number, ...then: StageStatus[]): StageStatus[] => [...Array(count).fill('done'), ...then]

/**
 * The name has spaces around it, while the texts on the screen are expected to read "by Rui
 * Teixeira".
 */
const member = { id: 'mbr_rui12345', displayName: ' Rui Teixeira ', email: 'rui@halden.example' }

/**
 * The test's answers are spread last, so they can replace even the project's. The selection is
 * stored before rendering, because the app reads it when it starts. Storage isn't cleared here, so
 * a second `open` in one test finds what the first has left.
 */
function open(project: Project, answers: Parameters<typeof answer>[0] = {}) {
  answer({ 'pipeline:get-project': () => ok(project), ...answers })
  rememberSelectedProject({ id: project.id, name: project.name, repo: 'halden/tidewatch' }, HALDEN.id)
  return render(<App />)
}

// The answer for a run drops the first four characters of its id and takes the rest as the stage's
// number, so an id that ends in 7 after those four gives the run of stage 7. A test with a run of
// its own replaces this answer.
beforeEach(async () => {
  localStorage.clear()
  resetBridge({
    'auth:bootstrap': () => SIGNED_IN,
    'workspace:resolve': () => ok({ status: 'ready', me: me() }),
    'workspace:members': () => ok([member]) as never,
    'pipeline:list-projects': () => ok([card('Tidewatch'), card('Clinic Intake')]),
    'pipeline:get-artifacts': () => ok([]),
    'pipeline:get-run': id => ok(runOf(Number(id.slice(4)))),
    'pipeline:list-runs': () => ok({ runs: [], nextCursor: null }),
    'pipeline:get-template-sync': () => ok(null),
    'pipeline:list-iterations': () => ok([]),
    'pipeline:list-backlog': () => ok([]),
    'integrations:list': () => ok([]),
  })
  // The router outlives a test, and some tests end on another screen.
  await router.navigate('/pipeline')
})
// Also runs after a test that has failed, so faked intervals can't leak into the next one.
afterEach(() => vi.useRealTimers())

// The dates are out of order on purpose of the check: March 4, 3 and 2 belong to projects 2, 4 and
// 3, and project 1 with March 1 falls behind the limit of three.
test('without a project, the most recent ones are offered', async () => {
  answer({
    'pipeline:list-projects': () =>
      ok(
        ['2026-03-01', '2026-03-04', '2026-03-02', '2026-03-03'].map((lastActivity, index) =>
          card(`Project ${index + 1}`, [], { lastActivity }),
        ),
      ),
    'pipeline:get-project': () => ok(projectOf(stagesOf([]), { name: 'Project 2' })),
  })
  await render(<App />)
  // The pattern leaves out "View all", which is a button in the same panel.
  const recent = page
    .getByRole('region', { name: 'Recent projects' })
    .getByRole('button', { name: /^Project/ })
  await expect.element(recent.first()).toBeVisible()
  // A row's text also holds the repository and the stage. Its first nine characters are exactly
  // "Project 2".
  expect(recent.elements().map(each => each.textContent?.slice(0, 9))).toEqual([
    'Project 2',
    'Project 4',
    'Project 3',
  ])
  await expectAccessible()
  await recent.first().click()
  await expect.element(group('01 · Premise / Need')).toBeVisible()
})

// Takes two copies of the storage, one for each selection, and then writes the older one back. The
// newer copy is what the bridge returns as the kept texts, so the app has to prefer it to its own
// storage.
test('the window that a failure of the browser has closed opens with its project, though the storage is older', async () => {
  rememberSelectedProject({ id: 'prj_earlier', name: 'Clinic Intake', repo: '' }, HALDEN.id)
  const stored = { ...localStorage }
  rememberSelectedProject({ id: 'prj_shown', name: 'Tidewatch', repo: '' }, HALDEN.id)
  const kept = { ...localStorage }
  Object.assign(localStorage, stored)
  answer({ 'app:kept-texts': () => kept, 'pipeline:get-project': () => ok(projectOf(stagesOf([]))) })
  await render(<App />)
  await expect.element(group('01 · Premise / Need')).toBeVisible()
  // Looks at the arguments of all calls and not just at the last, so that even a short request for
  // the earlier project would show up.
  expect(new Set(callsOf('pipeline:get-project').flat())).toEqual(new Set(['prj_shown']))
})

// The project is shown once and then unmounted, so the second start may still have it at hand. The
// refusal has to win over that, and the way out has to end the selection as well.
test('a project that somebody has deleted is gone, whatever was seen of it before', async () => {
  const project = projectOf(stagesOf([]))
  const before = await open(project)
  await expect.element(group('01 · Premise / Need')).toBeVisible()
  await before.unmount()
  await open(project, {
    'pipeline:get-project': () => refused('This project doesn’t exist any more.', 'not_found'),
  })
  await expect.element(page.getByText('This project doesn’t exist any more.')).toBeVisible()
  await button('Choose another project').click()
  await expect.element(page.getByText('No project selected')).toBeVisible()
})

describe('the list of stages', () => {
  // One check has a summary to show. The other has none, so its row has to fall back to its
  // status.
  const checks: RunCheck[] = [
    {
      id: 'c1',
      name: 'Unit tests',
      toolId: 'unit',
      status: 'passed',
      summary: '286 passed',
      findingCount: 0,
      durationMs: 72_000,
      canceled: false,
    },
    {
      id: 'c2',
      name: 'Semgrep',
      toolId: 'semgrep',
      status: 'needs_review',
      summary: null,
      findingCount: 2,
      durationMs: null,
      canceled: false,
    },
  ]

  // Six stages are done, so stage 7 is the one that opens by itself. The first cancellation is
  // refused and the second goes through.
  test('opens where the pipeline is, with the checks of its run, and stops that run', async () => {
    const project = projectOf(stagesOf(done(6, 'running')))
    await open(project, {
      'pipeline:get-checks': () => ok(checks),
      'pipeline:cancel-run': () => refused('The run has just finished.'),
    })
    const testing = group('07 · Testing')
    await expect.element(testing.getByText('286 passed')).toBeVisible()
    await expect.element(testing.getByText('Run #9 · started 6 min ago by Rui Teixeira')).toBeVisible()
    await expectAccessible()

    await button('Cancel run').click()
    // The focus starts on the button that changes nothing, so that a hasty Enter doesn't stop the
    // run.
    await expect.element(button('Keep running')).toHaveFocus()
    // Looked up inside the dialog, as the button that has opened it has the same name.
    await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel run' }).click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('The run has just finished.')
    answer({
      'pipeline:cancel-run': () => {
        // The project changes just when the cancellation arrives, as it would in the service. If
        // it changed earlier, any reload before the click could already show the stage as stopped.
        answer({ 'pipeline:get-project': () => ok(projectOf(stagesOf(done(6)), { lastActivity: 'later' })) })
        return ok(runOf(7, { status: 'canceled' }))
      },
    })
    // The dialog has stayed open after the refusal, so it can be confirmed again without being
    // opened anew.
    await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel run' }).click()
    await expect.element(testing.getByRole('button', { name: 'Start stage 07' })).toBeEnabled()

    await button('Collapse Testing').click()
    await button('Expand Features').click()
    await expect
      .element(group('02 · Features').getByText('Approved by Rui Teixeira on Mar 5, 2026'))
      .toBeVisible()
    // Names of members appear in two stages by now, but one request has to do for both.
    expect(callsOf('workspace:members')).toHaveLength(1)
    // Not all the runs of all iterations.
    expect(callsOf('pipeline:list-runs').at(-1)).toEqual([
      { projectId: 'prj_tidewatch', stage: 2, limit: 1, iteration: 1 },
    ])
  })

  // The refusal carries a way on to the tool's integration, and the alert has to turn that into a
  // button that leads to exactly this tool.
  test('says which tool the service refuses a start for, and starts the stage on its own screen', async () => {
    await open(projectOf(stagesOf(done(3))), {
      'pipeline:start-stage': () =>
        refused('Pen.dev is unreachable.', 'integration_unreachable', inIntegrations('pen_dev')),
    })
    await button('Start stage 04').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('Pen.dev is unreachable')
    await button('Open Integrations').click()
    await expectPath('/integrations')
    expect(router.state.location.search).toBe('?tool=pen_dev')

    // The button before has led away from the pipeline, so the second half has to return first.
    await router.navigate('/pipeline')
    answer({ 'pipeline:start-stage': () => ok(runOf(4, { status: 'queued' })) })
    await button('Start stage 04').click()
    await expectPath('/pipeline/stage/4')
    expect(router.state.location.state).toEqual({ autoStart: true })
    expect(callsOf('pipeline:start-stage').at(-1)).toEqual(['prj_tidewatch', 4])
  })

  test('shows the log of a run, and why it failed', async () => {
    const failed = runOf(8, {
      status: 'failed',
      error: { code: 'error', message: 'The smoke test got no answer.' },
    })
    // The one line has the sequence number 612 and the log is marked as truncated. The screen has
    // to say "last 1 line", counting what it has and not what the number suggests.
    await open(projectOf(stagesOf(done(7, 'failed'))), {
      'pipeline:get-run': () => ok(failed),
      'pipeline:get-run-logs': () =>
        ok({ truncated: true, lines: [{ seq: 612, stream: 'stderr', text: 'no answer', ts: '' }] }),
    })
    await expect.element(page.getByText('The smoke test got no answer.')).toBeVisible()
    await button('View logs').click()
    await expect.element(page.getByRole('log', { name: 'Run log' })).toHaveTextContent('no answer')
    await expect.element(page.getByText('last 1 line')).toBeVisible()
  })

  // Both the run and its stage have the status "failed". What sets them apart is the error's code
  // "interrupted" and the stage's `halt`, and the screen has to go by these.
  test('goes on with a stage that was cut off', async () => {
    const cutOff = runOf(4, {
      status: 'failed',
      finishedAt: new Date(Date.now() - 60_000).toISOString(),
      error: { code: 'interrupted', message: 'Interrupted: Plovin was quit.' },
    })
    // The overrides are keyed by the stage's number, not by its index: after three that are done,
    // the failed one is stage 4.
    const stages = stagesOf(done(3, 'failed'), { 4: { halt: 'interrupted' } })
    await open(projectOf(stages, { state: 'failed' }), { 'pipeline:get-run': () => ok(cutOff) })
    const stage = group('04 · Screen flow')
    await expect.element(stage.getByText('Interrupted', { exact: true })).toBeVisible()
    await expect.element(stage.getByText(/^Run #9 · interrupted 1 min ago/)).toBeVisible()
    await expect.element(button('Resume stage 04')).toBeEnabled()
    // `elements()` looks once and doesn't wait. It has to stay behind the awaited lines, since on
    // a page that is still empty it would pass without proving anything.
    expect(page.getByText(/failed/i).elements()).toEqual([])
  })

  test('lets a reviewer look, and says what is not theirs', async () => {
    const rights = me()
    // Replaces the permissions with a changed copy, so that an object which other tests may share
    // isn't altered.
    rights.permissions = { ...rights.permissions, canApproveDocuments: false, canDeploy: false }
    await open(projectOf(stagesOf(done(3))), {
      'workspace:resolve': () => ok({ status: 'ready', me: rights }),
    })
    await expect.element(button('Start stage 04')).toBeDisabled()
    await expect.element(group('04 · Screen flow').getByText(/^Reviewers can view and comment/)).toBeVisible()
    await expect.element(button('Pause pipeline')).toBeDisabled()
  })

  // Tries both ways to resume: the button for the whole pipeline, which is refused, and then the
  // one in the notice about the pause.
  test('holds everything back while the pipeline is paused', async () => {
    const project = projectOf(stagesOf(done(3)), { paused: true })
    await open(project, { 'pipeline:resume-project': () => refused('Ask the owner.', 'forbidden') })
    await expect.element(button('Start stage 04')).toBeDisabled()
    await button('Resume pipeline').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('Ask the owner.')
    answer({
      'pipeline:resume-project': () => {
        answer({ 'pipeline:get-project': () => ok({ ...project, paused: false }) })
        // The reply still says that the pipeline is paused. The start button can therefore become
        // enabled just through a project that has been loaded again.
        return ok(project)
      },
    })
    // Two buttons match "Resume" while the pipeline is paused, and the last of them is meant.
    await button('Resume').last().click()
    await expect.element(button('Start stage 04')).toBeEnabled()
  })
})

// All ten stages are done and the project isn't a loop, so no next iteration can be offered. The
// project uses a template of its own beside the standard one, which shows that the button opens
// the project's template and not simply the first.
test('a pipeline that runs once says after its release how another iteration begins', async () => {
  const own = { ...BUILT_IN_STANDARD, id: 'tpl_own', name: 'Our own way', isDefault: false }
  await open(projectOf(stagesOf(done(10)), { state: 'in_production', templateId: own.id }), {
    'templates:list': () => ok([BUILT_IN_STANDARD, own]),
  })
  await expect.element(group('Next up')).toHaveTextContent('This pipeline runs once.')
  await button('Open Templates').click()
  await expectPath('/templates')
  // There, the loop can be switched on for this project, and for no other.
  await expect.element(page.getByRole('heading', { level: 1 })).toHaveTextContent(own.name)
})

test('the project is followed, also while nothing is at work here', async () => {
  // Fakes the intervals alone; `setTimeout` and the date run on as usual. This has to come before
  // `open`, or the app would set its interval on the real clock and `advanceTimersByTime` wouldn't
  // move it.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  await open(projectOf(stagesOf(['running'])))
  await expect.element(button('Cancel run')).toBeVisible()
  const asked = () => callsOf('pipeline:get-project').length
  const before = asked()
  answer({ 'pipeline:get-project': () => ok(projectOf(stagesOf(['needs_review']))) })
  vi.advanceTimersByTime(15_000)
  await expect.element(group('01 · Premise / Need').getByText('Needs review')).toBeVisible()
  // Exactly one more request for 15 seconds: none would mean that the project isn't followed, and
  // two that it is followed twice.
  expect(asked()).toBe(before + 1)
  answer({ 'pipeline:get-project': () => ok(projectOf(stagesOf(['done']))) })
  vi.advanceTimersByTime(15_000)
  await expect.element(group('01 · Premise / Need').getByText('Done')).toBeVisible()
  // The stage was waiting for a review during this second tick, with no run at work, and the
  // project was asked for all the same.
  expect(asked()).toBe(before + 2)
})

// The count goes from 3 to 4 connected and so from 45 to 44 not connected, which makes 48 in both
// cases.
test('tools that were connected elsewhere count once somebody comes back to the window', async () => {
  const connected = (count: number) => ({
    'pipeline:integrations-summary': () => ok({ connected: count, mostUrgent: null }),
  })
  await open(projectOf(stagesOf([])), connected(3))
  await expect.element(page.getByText('45 not connected')).toBeVisible()
  answer(connected(4))
  // Stands for coming back to the window. The new answer is already in place, as this event is
  // what leads to the next request.
  window.dispatchEvent(new Event('focus'))
  await expect.element(page.getByText('44 not connected')).toBeVisible()
})

// The name that was loaded differs from the one that `open` has remembered, so the sidebar's
// button shows whether the new name has reached the selection.
test('a project that can’t be loaded can be tried again', async () => {
  await open(projectOf(stagesOf([])), {
    'pipeline:get-project': () => refused('The Pipeline API is resting.'),
  })
  await expect.element(page.getByText('The Pipeline API is resting.')).toBeVisible()
  answer({ 'pipeline:get-project': () => ok(projectOf(stagesOf([]), { name: 'Tidewatch 2' })) })
  await button('Try again').click()
  // The project's new name is taken over everywhere.
  await expect.element(button('Project Tidewatch 2')).toBeVisible()
})

describe('the loop', () => {
  test('is walked through with the keyboard, and its backlog kept beside it', async () => {
    const items = [
      {
        id: 'b1',
        kind: 'feature',
        title: 'Text messages',
        description: null,
        status: 'open',
        source: { type: 'manual', id: null },
        createdIteration: 1,
        targetIteration: null,
      },
    ]
    // Four stages are done, so stage 5, "Phase breakdown", is the one chosen at first. The backlog
    // is answered with a copy each time, so an item that is pushed later doesn't slip into a list
    // the app already holds.
    await open(loopOf(stagesOf(done(4, 'running'))), {
      'pipeline:list-backlog': () => ok([...items]) as never,
      'pipeline:create-backlog-item': (_, input) => {
        // The form's values are laid over the first item, which fills in the fields that the form
        // doesn't send. The reply returns that first item and not the new one, so the new title on
        // the screen can't come from the reply.
        items.push({ ...items[0]!, id: 'b2', ...(input as object) })
        return ok(items[0]) as never
      },
    })
    await expect.element(group('Stage detail')).toHaveTextContent('Phase breakdown')
    await expectAccessible()
    ;(button('02 · Features · Done').element() as HTMLElement).focus()
    // Enter acts on the node that was just focused, so the loop is used without a pointer here.
    await userEvent.keyboard('{Enter}')
    await expect.element(group('Stage detail').getByRole('heading')).toHaveTextContent('Features')

    await expect.element(page.getByText('1 features waiting in backlog')).toBeVisible()
    await userEvent.click(button('Iteration 3'))
    // The spaces around the title are there to be cut off: the request below has to carry "Tide
    // tables".
    await page.getByRole('textbox', { name: 'Title' }).fill('  Tide tables ')
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByRole('listitem', { name: 'Tide tables' })).toBeVisible()
    await expect.element(page.getByRole('textbox', { name: 'Title' })).toHaveValue('')
    expect(callsOf('pipeline:create-backlog-item')).toEqual([
      ['prj_tidewatch', { kind: 'feature', title: 'Tide tables', description: null }],
    ])
    await expectAccessible()
    await userEvent.keyboard('{Escape}')
    // Closing gives the focus back to the button that opened the backlog, so somebody with a
    // keyboard doesn't lose their place.
    await expect.element(button('Iteration 3')).toHaveFocus()
  })

  test('goes around again once its last stage has shipped', async () => {
    const shipped = loopOf(stagesOf(done(10)))
    await open(shipped, { 'pipeline:start-iteration': () => refused('Somebody was faster.') })
    await expect.element(page.getByText('Iteration 3 starts again at 02 · Features.')).toBeVisible()
    // Several buttons could lead on from here. Just one that is enabled may be the primary one,
    // and it has to be the start of the next iteration.
    const primary = document.querySelectorAll('main [data-variant="primary"]:enabled')
    expect([...primary].map(({ textContent }) => textContent)).toEqual(['Start iteration 3'])
    // Counted before the click, so that the reload after the refusal can be told from the requests
    // of the first load.
    const before = callsOf('pipeline:get-project').length
    await button('Start iteration 3').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('Somebody was faster.')
    // Then what is on the screen is out of date.
    await expect.poll(() => callsOf('pipeline:get-project').length).toBe(before + 1)
  })

  // Opens the same project three times. The choice of a view has to outlast unmounting, which
  // works here because storage is cleared between tests and not by `open`.
  test('is a list for those who want one, and where the service knows no loops', async () => {
    const project = loopOf(stagesOf(done(4)))
    const screen = await open(project)
    await page.getByRole('radio', { name: 'List' }).click()
    await expect.element(group('01 · Premise / Need')).toBeVisible()
    await screen.unmount()
    const again = await open(project)
    await expect.element(group('01 · Premise / Need')).toBeVisible()
    // Goes back to the loop before the last part. If the list were still the chosen view, its
    // appearance there would say nothing about the refusal.
    await page.getByRole('radio', { name: 'Loop' }).click()
    await expect.element(group('Loop canvas')).toBeVisible()
    await again.unmount()
    await open(project, { 'pipeline:list-iterations': () => refused('No loops here.', 'loop_unsupported') })
    await expect.element(group('01 · Premise / Need')).toBeVisible()
    await expect.element(page.getByRole('radio', { name: 'Loop' })).not.toBeInTheDocument()
  })
})

describe('changing the pipeline', () => {
  // Takes all but the id, the name and the default flag from the built-in template, so the stages
  // are the same in each.
  const template = (id: string, name: string) => ({ ...BUILT_IN_STANDARD, id, name, isDefault: false })
  // What a switch would do: from version 4 of the current template to version 2 of the chosen one,
  // with stage 3 starting over. The screen shows this as "Standard MVP v4 → Fast v2" and "Switch
  // and restart 03".
  const plan = (templateName: string) => ({
    templateName,
    toVersion: 2,
    fromVersion: 4,
    updatedAt: '',
    upToDate: false,
    previousTemplate: null,
    pipelineKind: { from: 'linear', to: 'linear' } as const,
    stageCount: { from: 10, to: 10 },
    changes: [],
    restarts: [3],
    blocked: [],
  })

  // Two templates are chosen in quick succession and their previews are answered in reverse order.
  // The late one for "Slow" must not replace the one for "Fast", which is still chosen.
  test('shows what the chosen template changes, never another, and then follows it', async () => {
    const previews: Record<string, (value: ReturnType<typeof ok>) => void> = {}
    await open(projectOf(stagesOf(done(3))), {
      'templates:list': () =>
        ok([template('slow', 'Slow'), template('fast', 'Fast'), template('tpl_standard', 'Mine')]),
      'pipeline:get-template-switch': (_, id) =>
        new Promise(resolve => {
          // Keeps the promise open and stores its `resolve` under the template's id, so the test
          // decides when each preview arrives. A later request for the same template replaces the
          // stored one.
          previews[id] = resolve as never
        }) as never,
      'pipeline:apply-template-switch': () => refused('The template has just changed.', 'template_changed'),
    })
    await button('Change pipeline').click()
    await expect.element(page.getByRole('radio', { name: /^Mine.*current$/ })).toBeDisabled()
    await expectAccessible()
    await page.getByRole('radio', { name: /^Slow/ }).click()
    await page.getByRole('radio', { name: /^Fast/ }).click()
    await expect.poll(() => Object.keys(previews)).toEqual(['slow', 'fast'])
    previews.fast!(ok(plan('Fast')))
    await expect.element(page.getByText('Standard MVP v4 → Fast v2')).toBeVisible()
    previews.slow!(ok(plan('Slow')))

    await button('Switch and restart 03').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('The template has just changed.')
    answer({
      'pipeline:get-template-switch': () => ok({ ...plan('Fast'), toVersion: 3 }),
      'pipeline:apply-template-switch': () => ok(projectOf(stagesOf([]))),
    })
    // The preview may have been asked for again before the answer above was changed. Then it still
    // waits here and needs this call. Otherwise the promise is already settled, and resolving it
    // once more does nothing.
    previews.fast!(ok({ ...plan('Fast'), toVersion: 3 }))
    await button('Switch and restart 03').click()
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
    // Each request names the version that the user was shown. The first, with version 2, is
    // refused, and the second has to carry 3 from the new preview.
    expect(callsOf('pipeline:apply-template-switch')).toEqual([
      ['prj_tidewatch', 'fast', 2],
      ['prj_tidewatch', 'fast', 3],
    ])
  })

  // Both changes have the effect "blocked". Stage 4 is at work and moves to 5, so its row has to
  // say "Running", while stage 2 is done and moves to 3 as "Blocked". The row has to look up the
  // status by the previous number, as the new one belongs to another stage.
  test('tells a stage that is at work from one whose work keeps its place', async () => {
    const changes = ([2, 4] as const).map(number => ({
      change: 'moved' as const,
      name: `Stage ${number}`,
      stageNumber: number + 1,
      previousNumber: number,
      effect: 'blocked' as const,
      details: [],
    }))
    await open(projectOf(stagesOf(done(3, 'running'))), {
      'templates:list': () => ok([template('fast', 'Fast')]),
      'pipeline:get-template-switch': () => ok({ ...plan('Fast'), changes }),
    })
    await button('Change pipeline').click()
    await page.getByRole('radio', { name: /^Fast/ }).click()
    const rows = page.getByRole('list', { name: 'Stage changes' }).getByRole('listitem')
    await expect.element(rows.first()).toHaveTextContent(/Blocked/)
    await expect.element(rows.last()).toHaveTextContent(/Running/)
  })

  test('forgets a template that is gone', async () => {
    await open(projectOf(stagesOf([])), {
      'templates:list': () => ok([template('old', 'Old')]),
      'pipeline:get-template-switch': () =>
        refused('This template isn’t published anymore.', 'validation_failed'),
    })
    await button('Change pipeline').click()
    // Waits until the template is listed. If the answer below were changed sooner, the list could
    // come up empty with nothing to choose.
    await expect.element(page.getByRole('radio', { name: /^Old/ })).toBeVisible()
    // The refusal of the preview has to lead to a new request for the templates, which now finds
    // none. The choice goes with them, so the switch can't be confirmed.
    answer({ 'templates:list': () => ok([]) })
    await page.getByRole('radio', { name: /^Old/ }).click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('isn’t published anymore')
    await expect.element(page.getByText('No other published template.')).toBeVisible()
    await expect.element(button('Switch pipeline')).toBeDisabled()
  })
})
