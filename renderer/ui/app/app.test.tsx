/*
 * Runs the whole app in a browser page against a fake bridge and checks what stands between
 * starting it and a usable screen: sign-in, choice of workspace, links from outside and the
 * failure of the window itself. Each test begins with a signed-in user in one workspace and
 * replaces the answers that matter to it. Events from the main process are pushed by hand, so
 * their order relative to pending answers can be chosen. Router and local storage outlive a test
 * and are therefore reset after each.
 */
import axe from 'axe-core'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../kit/tokens.css'
import { answer, callsOf, push, resetBridge } from '../../for-tests/fake-bridge'
import { card, HALDEN, INES, me, SIGNED_IN, workspace } from '../../for-tests/people'
import { App } from './app'
import { router } from './router'
import { WindowFailure } from './window-failure'

/**
 * A second workspace that the user belongs to, for the tests that switch.
 */
const OTHER = workspace('Northern Harbour')
/**
 * The answer for a user who is let in. The list of workspaces stays the same whichever is current,
 * so the menu can offer the other one.
 */
const ready = (current = HALDEN) =>
  ({ ok: true, data: { status: 'ready', me: me(current, [HALDEN, OTHER]) } }) as const

// By default the user is signed in and has a workspace and two projects, which leads straight to
// the projects.
beforeEach(() =>
  resetBridge({
    'auth:bootstrap': () => SIGNED_IN,
    'auth:logout': () => {},
    'workspace:resolve': () => ready(),
    'pipeline:list-projects': () => ({ ok: true, data: [card('Tidewatch'), card('Clinic Intake')] }),
  }),
)
// The router is one object for all tests. Without this, the next app would open where the last
// test ended, and with the project it had selected.
afterEach(async () => {
  localStorage.clear()
  await router.navigate('/')
})

const button = (name: string | RegExp) => page.getByRole('button', { name })
const heading = (name: string) => page.getByRole('heading', { name, exact: true })
/** The screen there may have to be loaded first. */
const arrival = (path: string) => expect.poll(() => router.state.location.pathname).toBe(path)

/**
 * Returns the faults instead of asserting, so that a caller can ask again until there are none.
 * Each comes with its rule and the HTML of the elements, which makes a failure readable.
 */
async function seriousFaults() {
  const { violations } = await axe.run(document.body, { resultTypes: ['violations'] })
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes }) => [id, nodes.map(node => node.html)])
}

describe('the gates', () => {
  // Passes through every gate in turn, using only the keyboard to submit.
  test('a new user signs in, names a workspace and arrives on the projects', async () => {
    // The first answer has no user, signing in brings one, and resolving then finds no workspace.
    // Creating one gives the answer that opens the app.
    answer({
      'auth:bootstrap': () => ({ status: 'unauthenticated', user: null }),
      'auth:sign-in-password': () => ({ ok: true, state: SIGNED_IN }),
      'workspace:resolve': () => ({ ok: true, data: { status: 'setup_required', me: me(null) } }),
      'workspace:create': () => ready(),
    })
    await render(<App />)
    await page.getByLabelText('Email').fill(INES.email)
    // Matched exactly, so that another control whose label merely contains “Password” isn't found
    // as well.
    await page.getByLabelText('Password', { exact: true }).fill('correct horse')
    await userEvent.keyboard('{Enter}')
    await expect.element(heading('Create your workspace')).toBeVisible()
    await page.getByLabelText('Workspace name').fill('Halden Works')
    await userEvent.keyboard('{Enter}')
    await expect.element(heading('Projects')).toBeVisible()
    await arrival('/projects')
    // Nobody touched the choice to be remembered, so this also holds its default: true.
    expect(callsOf('auth:sign-in-password')).toEqual([
      [{ email: INES.email, password: 'correct horse', remember: true }],
    ])
  })

  // Each row has the heading to expect and the answers that lead there. A row without an answer
  // for a channel relies on the signed-in default, so the workspace cases need only change how it
  // is resolved. Two rows reject outright instead of answering with an error: a failed session
  // check ends at the sign-in, a failed workspace check at a screen of its own. The last row
  // changes nothing and checks the projects.
  test.each([
    ['Two-factor check', { 'auth:bootstrap': () => ({ status: 'requires_2fa', user: INES }) }],
    ["We couldn't check your session", { 'auth:bootstrap': () => ({ status: 'unavailable', user: null }) }],
    ['Sign in', { 'auth:bootstrap': () => Promise.reject(new Error('gone')) }],
    [
      "You're not in this workspace yet",
      { 'workspace:resolve': () => ({ ok: true, data: { status: 'invitation_required' } }) },
    ],
    [
      "You're no longer in Halden Works",
      {
        'workspace:resolve': () => ({
          ok: true,
          data: { status: 'invitation_required', removedFrom: 'Halden Works' },
        }),
      },
    ],
    ["We couldn't load your workspace", { 'workspace:resolve': () => Promise.reject(new Error('gone')) }],
    [
      'Create your workspace',
      { 'workspace:resolve': () => ({ ok: true, data: { status: 'setup_required', me: me(null) } }) },
    ],
    ['Projects', {}],
  ] as [string, Parameters<typeof answer>[0]][])('“%s” can be used by everybody', async (title, answers) => {
    answer(answers)
    await render(<App />)
    await expect.element(heading(title)).toBeVisible()
    // The screen comes in from transparent.
    await vi.waitFor(async () => expect(await seriousFaults()).toEqual([]), { timeout: 300_000 })
  })

  // The session is good at the start and refused only at the next check, which the pushed event
  // sets off.
  test('a session that has ended meanwhile leads to the sign-in, which says so', async () => {
    await render(<App />)
    await expect.element(heading('Projects')).toBeVisible()
    answer({
      'workspace:resolve': () => ({ ok: false, error: { code: 'unauthorized', message: 'Expired.' } }),
    })
    push('workspace:access-lost')
    await expect.element(heading('Sign in')).toBeVisible()
    await expect.element(page.getByText('Expired.')).toBeVisible()
    // Losing the session also has to log out in the main process, and just once.
    expect(callsOf('auth:logout')).toHaveLength(1)
  })

  // Opens a project first, since otherwise there would be no selection to forget.
  test('signing out forgets what was open', async () => {
    await render(<App />)
    await button(/^Project/).click()
    await button(/^Clinic Intake/).click()
    await arrival('/pipeline')
    await button(/^Account/).click()
    await page.getByRole('menuitem', { name: 'Sign out' }).click()
    await expect.element(heading('Sign in')).toBeVisible()
    await arrival('/')
    // Looks at stored keys by their beginning, so a selection kept under any longer key would be
    // found too.
    expect(Object.keys(localStorage).filter(key => key.startsWith('plovin:selected-project'))).toEqual([])
  })

  // Switches while on another screen than the projects: the app may not stay on the team's screen,
  // but has to return to the list.
  test('another workspace starts from its own projects', async () => {
    answer({ 'workspace:select': () => ready(OTHER) })
    await render(<App />)
    await expect.element(heading('Projects')).toBeVisible()
    await router.navigate('/team')
    await button(/^Workspace/).click()
    await button(/^Northern Harbour/).click()
    await expect.element(button('Workspace Northern Harbour')).toBeVisible()
    await arrival('/projects')
  })

  // Two requests are under way at once: the switch, and a check that still answers for the old
  // workspace. The late check may not take the user back.
  test('a switch holds, whichever check is answered after it', async () => {
    // Collects the resolvers of the pending checks, so that the test decides when each is
    // answered.
    const late: ((answer: ReturnType<typeof ready>) => void)[] = []
    await render(<App />)
    await expect.element(heading('Projects')).toBeVisible()
    // Does nothing until the switch is asked for. Then the resolver of that request takes its
    // place.
    let switched = (_: ReturnType<typeof ready>) => {}
    answer({
      'workspace:resolve': () => new Promise(resolve => late.push(resolve)),
      'workspace:select': () => new Promise(resolve => (switched = resolve)),
    })
    await button(/^Workspace/).click()
    await button(/^Northern Harbour/).click()
    // Waits until the switch is really under way before the check is set off. The other way round,
    // the overlap wouldn't be tested.
    await expect.poll(() => callsOf('workspace:select')).toHaveLength(1)
    push('workspace:access-lost')
    await expect.poll(() => late).toHaveLength(1)
    // The check answers first and still names Halden Works, then the switch answers with the other
    // workspace. The latter has to be what remains.
    late[0]!(ready())
    switched(ready(OTHER))
    await expect.element(button('Workspace Northern Harbour')).toBeVisible()
  })

  // The address asks for the catalog before the app starts. In a packaged build that leads to the
  // projects instead.
  test('a packaged build keeps the design catalog closed', async () => {
    answer({ 'app:info': () => ({ isPackaged: true }) as never })
    window.location.hash = '#/__catalog/chips'
    await render(<App />)
    await expect.element(heading('Projects')).toBeVisible()
    await arrival('/projects')
  })
})

// A link names a run and its workspace, and the app has to find the stage to open from the run. It
// can arrive in two ways: waiting when the app starts, or announced while it is open.
describe('a run that a link asks for', () => {
  // Its project and stage number decide the path: stage 2 leads to /pipeline/stage/2.
  const run = { id: 'run_7', projectId: 'prj_tidewatch', stageNumber: 2 }
  // Only the fields that these tests need, which is why the answers below are cast past their
  // types.
  const project = {
    id: 'prj_tidewatch',
    name: 'Tidewatch',
    facts: { repository: 'halden/tidewatch' },
    stages: [{ number: 2 }],
  }

  test('is opened in its own workspace', async () => {
    // Taken out when first asked for, so a second request gets null and the run isn't opened
    // twice.
    const pending = [{ runId: 'run_7', workspaceId: OTHER.id }]
    answer({
      'deep-links:take-run': () => pending.pop() ?? null,
      'workspace:select': () => ready(OTHER),
      'pipeline:get-run': () => ({ ok: true, data: run }) as never,
      'pipeline:get-project': () => ({ ok: true, data: project }) as never,
    })
    await render(<App />)
    await expect.element(page.getByText('Abriu a execução do estágio 02 · Tidewatch.')).toBeVisible()
    await arrival('/pipeline/stage/2')
    await expect.element(button('Project Tidewatch')).toBeVisible()
  })

  // Here the link comes while the app is open, and the other workspace refuses the user. They are
  // told so and stay where they were.
  test('stays closed to those without access', async () => {
    answer({ 'workspace:select': () => ({ ok: false, error: { code: 'forbidden', message: 'No.' } }) })
    await render(<App />)
    await expect.element(heading('Projects')).toBeVisible()
    const link = { runId: 'run_7', workspaceId: OTHER.id }
    // Set only once the projects are shown, so that the link isn't already found at the start. The
    // event then announces it.
    answer({ 'deep-links:take-run': () => link })
    push('deep-links:run', link)
    await expect.element(page.getByRole('alert')).toHaveTextContent('Você não tem acesso a esse workspace')
    await expect.element(button('Workspace Halden Works')).toBeVisible()
  })
})

/**
 * Fails while rendering, which is the kind of error that an error boundary catches. A rejected
 * promise would not reach it.
 */
function Broken(): never {
  throw new Error('no such theme')
}

// Renders the boundary by itself, without the app, and checks that it shows the error's own
// message and that a failed attempt to go back is told as well.
test('an error that nothing else catches tells what happened, with other versions as ways on', async () => {
  // React reports caught errors to the console too; here they are expected and would only clutter
  // the output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  answer({
    'updates:version-before': () => '0.1.0',
    'updates:go-back': () => ({ ok: false, error: { code: 'unavailable', message: 'It is gone.' } }),
  })
  await render(
    <WindowFailure>
      <Broken />
    </WindowFailure>,
  )
  await expect.element(page.getByText('no such theme')).toBeVisible()
  await expect.element(button('Reload')).toBeVisible()
  await button('Go back to 0.1.0').click()
  await expect.element(page.getByText('It is gone.')).toBeVisible()
  // The main process has to be told exactly once, with false, that the screen didn't come up.
  expect(callsOf('updates:tell-screen')).toEqual([[false]])
})
