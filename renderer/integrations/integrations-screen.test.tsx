/*
 * Runs the integrations screen in a browser against a fake bridge, and checks both what the user
 * sees and which calls reached the bridge. Tests set an answer for each channel, render the app at
 * an address, and swap single answers midway with `answer` to play a change in the outside world.
 * `push` delivers the events that a running installation or sign-in would send. The cases go from
 * the table as a whole to programs on this computer and then to services that are authorized; the
 * last one renders the drawer without the screen around it.
 */
import { describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../ui/kit/tokens.css'
import type { GitHubStatus, SonarFacts } from '../../common/connections'
import type { ToolStatus } from '../../main/integrations/tool-adapter'
import { expectAccessible } from '../for-tests/accessibility'
import { answer, callsOf, push } from '../for-tests/fake-bridge'
import { HALDEN, me } from '../for-tests/people'
import { ok, openProjectScreen, refused } from '../for-tests/project-screen'
import { App } from '../ui/app/app'
import { router } from '../ui/app/router'
import { AuthProvider, WorkspaceProvider } from '../ui/session'
import { mergeIntegrations } from './catalog'
import { IntegrationDrawer } from './drawer/integration-drawer'
import { programOf, recordOf, SIGNED_OUT, serviceOf } from './for-tests'

/**
 * A string matches any part of the name, regardless of case, so two buttons with overlapping names
 * need a narrower scope or a regular expression.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * Looks the row up at the moment of the call, not when the locator is used, so the table must
 * already be there. `open` waits for that.
 */
const row = (tool: string) => page.elementLocator(document.querySelector(`[data-tool="${tool}"]`)!)
/**
 * Exact, so that a region whose name merely contains the tool's name isn't taken for its drawer.
 */
const drawer = (name: string) => page.getByRole('region', { name, exact: true })

/** An answer that the test gives later. */
function pending<T>() {
  // The promise runs its callback at once, so `resolve` is set before it is returned; the `!`
  // tells TypeScript so.
  let resolve!: (answer: T) => void
  const promise = new Promise<T>(answered => {
    resolve = answered
  })
  return { promise, resolve }
}

/**
 * The test's own answers are spread last and replace the defaults, which describe a workspace with
 * Claude Code connected and ready on this computer. They are in place before the app renders, as
 * it asks for them right away. Waiting for the table means that this helper can't be used where
 * the first load fails.
 */
async function open(path: string, answers: Parameters<typeof answer>[0] = {}) {
  await openProjectScreen(path, {
    'integrations:list': () => ok([recordOf('claude_code')]),
    'integrations:list-checks': () => ok([]),
    'pipeline:integrations-summary': () => ok({ connected: 1, mostUrgent: null }),
    'integrations:local-status': () => ok(programOf()),
    ...answers,
  })
  await render(<App />)
  await expect.element(page.getByRole('table', { name: 'Tools' })).toBeVisible()
}

const SONAR: SonarFacts = {
  platform: 'server',
  url: 'https://sonar.halden.example',
  organization: null,
  user: null,
  tokenExpiry: null,
  instance: null,
  via: 'docker',
  image: null,
  projects: null,
}

/**
 * The outer `ok` says that the call got through, the inner one whether the tool passed.
 * `tested(false)` is thus a successful call with bad news, unlike `refused`.
 */
const tested = (passed: boolean, local: ToolStatus | null = null) =>
  ok({
    ok: passed,
    message: passed ? 'Fine.' : 'Not signed in.',
    latencyMs: 9,
    local,
    mcp: null,
    integration: null,
    mirrorError: null,
  })

describe('the table', () => {
  test('opens a tool that another screen asks for, and gives the focus back', async () => {
    await open('/integrations?tool=vask')
    await expect.element(drawer('VASK')).toHaveFocus()
    // The screen takes the tool's name out of the address once it has read it, so the drawer has
    // to stay open without it.
    expect(router.state.location.search).toBe('')
    await expectAccessible()
    // Tab goes from the focused drawer to its first control, and Enter there closes it. The screen
    // then puts the focus on the button in the tool's row.
    await userEvent.keyboard('{Tab}{Enter}')
    await expect.element(row('vask').getByRole('button', { name: /^VASK/ })).toHaveFocus()
    await expect.element(drawer('VASK')).not.toBeInTheDocument()
  })

  test('chooses a tool once for each click, and filters', async () => {
    // The catalog has no such tool, so the link opens nothing and the first click below starts
    // from a closed drawer.
    await open('/integrations?tool=nope')
    const claude = row('claude_code').getByRole('button', { name: /^Claude Code/ })
    await claude.click()
    await expect.element(drawer('Claude Code')).toBeVisible()
    // Choosing the selected tool again selects null, which closes the drawer. A click that counted
    // twice would fail at either of the two checks.
    await claude.click()
    await expect.element(drawer('Claude Code')).not.toBeInTheDocument()
    // The count is part of the radio's name. The only record is connected and not over a limit,
    // hence 0 and the empty table's text.
    await page.getByRole('radio', { name: 'Needs attention 0' }).click()
    await expect.element(page.getByText('Nothing needs attention.')).toBeVisible()
  })

  test('tests what is connected, one after the other', async () => {
    // Three records, but just two tests are expected: none for `stitch`. The records start with
    // Claude Code while the calls start with `vask`, so the order of the answer isn't the order of
    // the tests.
    const connected = ['claude_code', 'vask', 'stitch'].map(tool => recordOf(tool))
    await open('/integrations', {
      'integrations:list': () => ok(connected),
      'integrations:test-connection': tool => tested(tool === 'vask'),
    })
    await button('Test all connections').click()
    await expect.element(page.getByText('1 of 2 failed')).toBeVisible()
    await expect.element(page.getByText('Claude Code: Not signed in.')).toBeVisible()
    expect(callsOf('integrations:test-connection')).toEqual([['vask'], ['claude_code']])
  })

  test('keeps what it knows, and the tool that is being set up, when a refresh fails', async () => {
    await open('/integrations?tool=claude_code', {
      'integrations:local-status': () => ok(programOf({ auth: SIGNED_OUT })),
      'integrations:sign-in': () => new Promise(() => {}),
    })
    await button('Sign in with Claude').click()
    const event = { toolId: 'claude_code', op: 'sign_in' } as const
    push('integrations:terminal-event', { ...event, type: 'command', command: 'claude auth login' })
    const url = 'https://claude.example'
    // `input: true` makes the drawer offer a field for a code. The half-typed text in it is what a
    // needless remount would lose.
    push('integrations:terminal-event', { ...event, type: 'prompt', url, code: null, input: true })
    const code = page.getByLabelText(/^If the page shows a code/)
    await code.fill('half a co')
    // Takes effect with the next request. Going offline and online again below brings that request
    // about, and it fails.
    answer({ 'integrations:list': () => refused('The Pipeline API didn’t answer.') })
    const connection = { since: 0, nextCheckAt: null, checking: false }
    push('connectivity:changed', { ...connection, online: false })
    await expect.element(page.getByText('Tool checks paused')).toBeVisible()
    push('connectivity:changed', { ...connection, online: true })
    await expect.element(page.getByText('Couldn’t refresh the integrations')).toBeVisible()
    // The old data outlives the failed refresh, so the screen still finds the open row and keeps
    // the same drawer mounted.
    await expect.element(code).toHaveValue('half a co')
    await expect.element(row('claude_code').getByText('Connected')).toBeVisible()
    // Closing a drawer during a sign-in cancels it, so a cancel call here would show that the
    // drawer had gone away in between.
    expect(callsOf('integrations:cancel')).toEqual([])
  })

  test('tells of no tool that it isn’t connected before it knows', async () => {
    // Doesn't go through `open`, which would wait for a table that never comes. With no data at
    // all, the screen shows the load failure and hands the connect menu null instead of rows.
    await openProjectScreen('/integrations', { 'integrations:list': () => refused('No answer.') })
    await render(<App />)
    await expect.element(page.getByText('Couldn’t load integrations')).toBeVisible()
    await expect.element(button('Connect tool')).toBeDisabled()
  })
})

describe('a program', () => {
  // Shared by several tests in this group; those that need a variant spread it into a new object
  // and leave this one as it is.
  const missing = programOf({ state: 'not_installed', binary: null, auth: SIGNED_OUT })

  test('is installed with the chosen method; what is canceled is no failure', async () => {
    // Left open so that the installation is still running when it is canceled. The cancel answer
    // then settles it with a refusal, so the install call itself ends as a failure that the screen
    // must not show as one.
    const install = pending<ReturnType<typeof refused>>()
    await open('/integrations?tool=claude_code', {
      'integrations:list': () => ok([]),
      'integrations:local-status': () => ok(missing),
      'integrations:install': () => install.promise,
      'integrations:cancel': () => install.resolve(refused('Installation canceled.')),
    })
    await page.getByRole('radio', { name: 'npm' }).click()
    await button('Install Claude Code').click()
    push('integrations:terminal-event', {
      toolId: 'claude_code',
      op: 'install',
      type: 'command',
      command: 'npm install',
    })
    await expect.element(page.getByText('Waiting for output…')).toBeVisible()
    await expectAccessible()
    await button('Cancel install').click()
    // The enabled button shows that the canceled run is over; only then does the missing message
    // mean anything.
    await expect.element(button('Install Claude Code')).toBeEnabled()
    expect(callsOf('integrations:install')).toEqual([['claude_code', 'npm']])
    await expect.element(page.getByText('Installation canceled.')).not.toBeInTheDocument()

    // The counterpart: a refusal that nobody asked for by canceling does appear as an alert.
    answer({ 'integrations:install': () => refused('npm not found.') })
    await button('Install Claude Code').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('npm not found.')
  })

  test('that nothing here can install says what to get first', async () => {
    // Taken by position, so the test depends on the order of the installers in `programOf`: the
    // third has to be the Homebrew one.
    const [, , brew] = missing.installers
    await open('/integrations?tool=claude_code', {
      'integrations:list': () => ok([]),
      'integrations:local-status': () => ok({ ...missing, installers: [brew!] }),
    })
    await expect.element(page.getByRole('link', { name: 'Install Homebrew' })).toBeVisible()
    await expect.element(button('Install Claude Code')).not.toBeInTheDocument()
    // Plays the user getting Homebrew meanwhile. The screen learns of it only when it asks for the
    // local status again.
    answer({
      'integrations:local-status': () => ok({ ...missing, installers: [{ ...brew!, available: true }] }),
    })
    await page.getByText('Check again', { exact: true }).click()
    await expect.element(button('Install Claude Code')).toBeEnabled()
  })

  // `tests` is the number of connection tests expected without a click on a test button. A tool
  // that the workspace calls unreachable but that is ready here gets one; without the right to
  // manage integrations, or with the program missing here, there is none.
  test.each([
    {
      what: 'the workspace takes for lost, but works here',
      status: 'unreachable',
      local: programOf(),
      tests: 1,
    },
    {
      what: 'this member may not manage',
      status: 'unreachable',
      local: programOf(),
      mayManage: false,
      tests: 0,
    },
    { what: 'only this computer lacks', status: 'connected', local: missing, tests: 0 },
  ] as const)('that $what is tested unasked: $tests', async ({ status, local, tests, ...member }) => {
    // Just one case has the key, and its value is false, so its absence means that the member may
    // manage. The rest pattern keeps it optional in the table of cases.
    const mayManage = !('mayManage' in member)
    const record = recordOf('claude_code', { status })
    const access = me(HALDEN)
    access.permissions.canManageIntegrations = mayManage
    await open('/integrations?tool=claude_code', {
      'workspace:resolve': () => ok({ status: 'ready', me: access }),
      'integrations:list': () => ok([record]),
      'integrations:local-status': () => ok(local),
      'integrations:test-connection': () => tested(true, local),
    })
    // Checking again gives the screen a second occasion to test unasked; the count must not grow
    // with it.
    await button('Check again').click()
    // Waits until the check has settled. Counting earlier could find 0 calls merely because the
    // test hadn't begun.
    await expect.element(button('Check again')).toBeEnabled()
    await expect.element(page.getByText('Loading…')).not.toBeInTheDocument()
    expect(callsOf('integrations:test-connection')).toHaveLength(tests)
  })

  test('that is connected, and signed out here, says so', async () => {
    // The default list still calls the tool connected for the workspace, while this computer
    // reports it signed out; the drawer has to tell the two apart.
    await open('/integrations?tool=claude_code', {
      'integrations:local-status': () => ok(programOf({ auth: SIGNED_OUT })),
    })
    await expect.element(drawer('Claude Code').getByText('Not ready on this computer')).toBeVisible()
    await expect.element(drawer('Claude Code').getByText('Signed in with')).not.toBeInTheDocument()
  })

  test('that is over its usage limit says so where its stages send their user', async () => {
    // Far in the future, so the limit still holds whenever the test runs. Without a zone the time
    // is read as local, so 14:07 shows as 2:07 PM in any time zone.
    const here = { status: 'connected', limitedUntil: '2099-03-05T14:07:00' } as const
    await open('/integrations?tool=claude_code', {
      'integrations:list': () => ok([{ ...recordOf('claude_code'), here }]),
      'integrations:local-status': () => ok(programOf()),
    })
    await expect
      .element(drawer('Claude Code').getByText('Over its usage limit until Mar 5, 2:07 PM'))
      .toBeVisible()
    await expect.element(row('claude_code')).toHaveTextContent('Over its limit')
    // The status is still `connected`; the row counts as needing attention solely because of its
    // limit.
    await expect.element(page.getByRole('radio', { name: /^Needs attention/ })).toHaveTextContent('1')
  })

  test('that calls itself signed in can be signed in to again, when its account refuses that', async () => {
    await open('/integrations?tool=claude_code', { 'integrations:sign-in': () => ok(programOf()) })
    await button('Sign in again').click()
    // Polled, as the call may reach the bridge a little after the click has returned.
    await expect.poll(() => callsOf('integrations:sign-in')).toEqual([['claude_code', 'browser']])
  })

  test('that signs out before it signs in again is shown signed out when nothing came of it', async () => {
    const codex = programOf({ toolId: 'chatgpt', cli: 'codex', product: 'Codex CLI' })
    await open('/integrations?tool=chatgpt', {
      'integrations:list': () => ok([recordOf('chatgpt')]),
      'integrations:local-status': () => ok(codex),
      'integrations:sign-in': () => {
        // Swaps the local status before refusing, as a program does that drops its old session
        // first and then fails. The screen must therefore ask for the status again after a failed
        // sign-in, or it would go on showing the old one.
        answer({ 'integrations:local-status': () => ok({ ...codex, auth: SIGNED_OUT }) })
        return refused('The local sign-in port (1455) is busy.')
      },
    })
    await expect.element(page.getByText('Codex CLI signs you out first')).toBeVisible()
    await button('Sign in again').click()
    await expect.element(page.getByText('The local sign-in port (1455) is busy.')).toBeVisible()
    // This button in place of "Sign in again" shows that the new, signed-out status has arrived.
    await expect.element(button('Sign in with Claude')).toBeVisible()
  })

  test('whose sign-in nobody sees any more is given up, an installation goes on', async () => {
    const signedOut = programOf({ auth: SIGNED_OUT })
    await open('/integrations?tool=claude_code', {
      'integrations:local-status': () => ok(missing),
      'integrations:install': () => new Promise(() => {}),
      'integrations:sign-in': () => new Promise(() => {}),
    })
    const close = () => drawer('Claude Code').getByRole('button', { name: 'Close' }).click()
    await button('Install Claude Code').click()
    await close()
    // The drawer is unmounted on closing and asks anew when opened, so it now finds a program that
    // is installed but signed out.
    answer({ 'integrations:local-status': () => ok(signedOut) })
    await row('claude_code')
      .getByRole('button', { name: /^Claude Code/ })
      .click()
    await button('Sign in with Claude').click()
    // Checked before the second closing: the first one left the installation alone. After the
    // second, exactly one cancel may have come, the one for the sign-in.
    expect(callsOf('integrations:cancel')).toEqual([])
    await close()
    await expect.poll(() => callsOf('integrations:cancel')).toEqual([['claude_code']])
  })

  test('that is busy with something out of sight can be freed', async () => {
    await open('/integrations?tool=claude_code', {
      'integrations:local-status': () => ok(missing),
      'integrations:install': () => refused('Another operation is already running for this tool.', 'busy'),
      'integrations:cancel': () => {},
    })
    await button('Install Claude Code').click()
    await button('Stop it').click()
    await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
    expect(callsOf('integrations:cancel')).toEqual([['claude_code']])
  })

  test('shows its newest test', async () => {
    const record = recordOf('claude_code')
    await open('/integrations?tool=claude_code', {
      'integrations:test-connection': () => tested(true, programOf()),
    })
    await expect.element(page.getByText('No checks recorded yet.')).toBeVisible()
    const at = new Date().toISOString()
    // The newest call goes first, ahead of those the record already had.
    const recentCalls = [{ operation: 'connection_check' as const, ok: true, at }, ...record.recentCalls]
    // Set only after the empty history has been seen, so "Found." can come from nothing but a
    // fresh request after the test.
    answer({
      'integrations:list': () => ok([{ ...record, recentCalls }]),
      'integrations:list-checks': () => ok([{ id: 'chk_1', ok: true, message: 'Found.', at, latencyMs: 9 }]),
    })
    await button('Test connection').click()
    await expect.element(page.getByText('Found.')).toBeVisible()
  })

  test('is disconnected after a question; a refusal keeps it open', async () => {
    await open('/integrations?tool=claude_code', {
      'integrations:disconnect': () => refused('Only admins can do that.'),
    })
    await button('Disconnect').click()
    const dialog = page.getByRole('alertdialog')
    await expect.element(dialog).toHaveTextContent('The CLI stays installed and signed in on this computer.')
    // Looked for inside the dialog, as the drawer has a button of the same name.
    await dialog.getByRole('button', { name: 'Disconnect' }).click()
    await expect.element(dialog.getByText('Only admins can do that.')).toBeVisible()
    // The dialog is still open after the refusal, so the same button can be tried again. The list
    // is emptied along with it, so that the reload after disconnecting finds no record and offers
    // to connect.
    answer({ 'integrations:disconnect': () => ok(null), 'integrations:list': () => ok([]) })
    await dialog.getByRole('button', { name: 'Disconnect' }).click()
    await expect.element(button('Connect Claude Code')).toBeVisible()
  })
})

describe('a service', () => {
  test('that a reviewer has let Plovin into can be taken back, and what is left there is said', async () => {
    const access = me(HALDEN)
    // Without this right the member can undo only what is on this computer, which is why the
    // dialog promises that nothing changes for the others.
    access.permissions.canManageIntegrations = false
    const left = 'Remove Plovin Arbenza in the settings of your Linear account.'
    await open('/integrations?tool=linear', {
      'workspace:resolve': () => ok({ status: 'ready', me: access }),
      'integrations:list': () => ok([recordOf('linear')]),
      'integrations:mcp-status': () => ok(serviceOf()),
      'integrations:disconnect': () => ok(left),
    })
    await button('Remove from this computer').click()
    const dialog = page.getByRole('alertdialog')
    await expect.element(dialog).toHaveTextContent('Nothing changes for the others in the workspace.')
    await dialog.getByRole('button', { name: 'Remove' }).click()
    await expect.element(drawer('Linear').getByText(left)).toBeVisible()
    // The second argument, true, goes with the removal from this computer alone; `left`, the
    // answer's text, is shown in the drawer afterwards.
    expect(callsOf('integrations:disconnect')).toEqual([['linear', true]])
  })

  test.each([
    ['linear', { authorized: false, error: 'The authorization for your Linear account expired.' }],
    ['sonarqube', { kind: 'token', authorized: false, error: 'Docker isn’t running.', sonar: SONAR }],
  ] as const)('%s can be taken from this computer also while it can’t be used', async (toolId, more) => {
    // The workspace has no record and the service reports an error in both cases, yet what this
    // computer holds must still be removable.
    await open(`/integrations?tool=${toolId}`, {
      'integrations:list': () => ok([]),
      'integrations:mcp-status': () => ok(serviceOf({ toolId, ...more })),
    })
    await expect.element(button('Remove from this computer')).toBeEnabled()
  })

  test('is authorized in the browser, then connected', async () => {
    // Holds a complete ok result, so that the test decides when the user is done in the browser.
    const authorized = pending<ReturnType<typeof ok<ReturnType<typeof serviceOf>>>>()
    await open('/integrations?tool=linear', {
      'integrations:list': () => ok([]),
      'integrations:mcp-status': () => ok(serviceOf({ authorized: false, server: null, tools: [] })),
      'integrations:mcp-authorize': () => authorized.promise,
      'integrations:test-connection': () => tested(true),
    })
    await button('Authorize Linear').click()
    await expect.element(page.getByText('Starting the authorization…')).toBeVisible()
    const prompt = { type: 'prompt', url: 'https://linear.example/ok', code: null, input: false } as const
    push('integrations:terminal-event', { toolId: 'linear', op: 'sign_in', ...prompt })
    // A command between two equal prompts: the drawer has to end up with one link to the page, as
    // a locator that matches two elements fails.
    push('integrations:terminal-event', {
      toolId: 'linear',
      op: 'sign_in',
      type: 'command',
      command: 'authorize',
    })
    push('integrations:terminal-event', { toolId: 'linear', op: 'sign_in', ...prompt })
    await expect
      .element(page.getByRole('link', { name: 'Open the page again' }))
      .toHaveAttribute('href', prompt.url)
    authorized.resolve(ok(serviceOf()))
    // The status channel still answers with no tools, so the five can only come from the result of
    // the authorization.
    await expect.element(button('Show all 5')).toBeVisible()
    // Must be in place before the click: the test connects the tool, and the reload that follows
    // has to find the record.
    answer({ 'integrations:list': () => ok([recordOf('linear', { connectionType: 'mcp' })]) })
    await button('Connect Linear').click()
    await expect.element(page.getByText('Connected to the pipeline')).toBeVisible()
    await expectAccessible()

    // Linear's server has fallen silent: what was known of it is there at once.
    answer({ 'integrations:mcp-status': () => new Promise<never>(() => {}) })
    // The first click closes the drawer and the second mounts a new one. Its request never gets an
    // answer, so the five tools it shows must have been kept from before.
    await page.getByRole('button', { name: /^Linear/ }).click()
    await expect.element(button('Show all 5')).not.toBeInTheDocument()
    await page.getByRole('button', { name: /^Linear/ }).click()
    await expect.element(button('Show all 5')).toBeVisible()
  })

  test('GitHub tells who is signed in, and what they reach', async () => {
    // Holds just the fields this test needs, hence the cast through unknown. One repository and an
    // empty `orgs` give "1 repository · no organizations visible".
    const github = { connected: true, valid: true, login: 'ines', name: null, orgs: [], repoCount: 1 }
    await openProjectScreen('/', {
      'integrations:list-checks': () => ok([]),
      'integrations:mcp-status': () =>
        ok(
          serviceOf({ toolId: 'github', kind: 'repo', tools: [], github: github as unknown as GitHubStatus }),
        ),
      'integrations:test-connection': () => tested(true),
    })
    // Takes the place of the screen's reload, so that the test can count how often the drawer
    // reports a change.
    const changed = vi.fn()
    // Merging no records yields the bare catalog rows, so this one isn't connected as far as the
    // workspace knows. The drawer is rendered directly, which lets the test set `setup` itself;
    // the two providers give it the session it would have inside the app.
    const known = mergeIntegrations([]).find(({ toolId }) => toolId === 'github')!
    await render(
      <AuthProvider>
        <WorkspaceProvider>
          <IntegrationDrawer row={{ ...known, setup: 'mcp' }} onClose={vi.fn()} onChanged={changed} />
        </WorkspaceProvider>
      </AuthProvider>,
    )
    await expect.element(page.getByText('Signed in as @ines')).toBeVisible()
    await expect.element(page.getByText('1 repository · no organizations visible')).toBeVisible()
    // The workspace didn’t know of the connection yet.
    await expect.poll(() => changed.mock.calls.length).toBe(1)
  })
})
