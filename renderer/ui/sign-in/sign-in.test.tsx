/*
 * Runs the real application in a browser against a fake bridge, and checks the screens before and
 * just after signing in. A test first sets what the bridge answers on each channel, then renders
 * the application, acts as a user and reads the page or the recorded calls. Answers may be
 * replaced while the application runs, which is how a late server or a second response is played.
 * Channels that give different answers in turn take them from an array, so the number of requests
 * matters there. The rules for invitations and for the words of a waiting time are also tested
 * directly, without rendering.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../kit/tokens.css'
import type { AuthState } from '../../../main/session/session-types'
import { answer, callsOf, push, resetBridge } from '../../for-tests/fake-bridge'
import { HALDEN, INES, me, SIGNED_IN, workspace } from '../../for-tests/people'
import { App } from '../app/app'
import { inviteNotice, inviteOutcome, isInvited } from './invite-outcome'
import { formatWait } from './wait'

/**
 * An answer that stays pending, for a test that ends while the application still waits.
 */
const never = () => new Promise<never>(() => {})
/**
 * What a service that says no answers. `more` adds to the error, such as `retryAfterMs`.
 */
const refuse = (message: string, more = {}) =>
  ({ ok: false, error: { code: 'no', message, ...more } }) as const
const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * These locators look the element up each time they are used, so they can be shared by the tests
 * before anything is rendered.
 */
const email = page.getByLabelText('Email')
const alert = page.getByRole('alert')

/**
 * Sets the bridge back and decides with which session the application starts. It has to run before
 * `render`, since that is when the session is asked for.
 */
const starts = (state: AuthState) => resetBridge({ 'auth:bootstrap': () => state })

describe('signing in', () => {
  beforeEach(() => starts({ status: 'unauthenticated', user: null }))

  test('says what is missing, what the service refused, and when nobody answered', async () => {
    await render(<App />)
    await button('Sign in').click()
    await expect.element(alert).toHaveTextContent('Enter your email and password.')
    await button('Forgot password?').click()
    await expect.element(alert).toHaveTextContent('Enter your email to reset the password.')

    const password = page.getByLabelText('Password', { exact: true })
    answer({
      'auth:sign-in-password': async () => {
        // The request fails only once the disabled field has lost its focus to the body. Otherwise
        // the check of the focus below could pass without anything having been given back.
        await expect.poll(() => document.activeElement).toBe(document.body)
        return refuse('Invalid email or password.')
      },
    })
    await email.fill(INES.email)
    await password.fill('wrong')
    await userEvent.keyboard('{Enter}')
    await expect.element(alert).toHaveTextContent('Invalid email or password.')
    // Also needed by the next step, which presses Enter without clicking into a field.
    await expect.element(password).toHaveFocus()

    // A request that breaks off instead of answering must end the waiting too. It brings no words
    // for the user, so the form's own text is expected.
    answer({ 'auth:sign-in-password': () => Promise.reject(new Error('gone')) })
    await userEvent.keyboard('{Enter}')
    await expect.element(alert).toHaveTextContent('We couldn’t sign you in.')
    await expect.element(button('Sign in')).toBeEnabled()
  })

  test('on a new installation makes the first account, with a password that can be read', async () => {
    // The server starts after the application.
    answer({ 'auth:installation': () => null, 'auth:sign-in-password': never })
    await render(<App />)
    await expect.element(button('Sign in')).toBeVisible()
    answer({ 'auth:installation': () => ({ isNew: true, signInWays: ['passkey'] }) })
    await expect.element(page.getByRole('heading', { name: 'Create your account' })).toBeVisible()
    await expect.element(page.getByText(/Any email and a new password make your account/)).toBeVisible()
    // Google isn't among the ways of this installation.
    await expect.element(button('Continue with Google')).not.toBeInTheDocument()
    const password = page.getByLabelText('Password', { exact: true })
    await expect.element(password).toHaveAttribute('type', 'text')
    await email.fill(INES.email)
    // Five characters, so the form refuses them itself. The single call counted at the end proves
    // that this first try never reached the service.
    await password.fill('short')
    await userEvent.keyboard('{Enter}')
    await expect.element(alert).toHaveTextContent('Choose a password of at least 8 characters.')
    await password.fill('long enough')
    await button('Create account').click()
    await expect.poll(() => callsOf('auth:sign-in-password')).toHaveLength(1)
  })

  // The counterpart of the test before: there the field is still empty when the answer comes, here
  // it is filled already. Typing has fixed the field as hidden, and `isNew` mustn't undo that.
  test('shows no password that was typed unseen before the server answered', async () => {
    answer({ 'auth:installation': () => null })
    await render(<App />)
    const password = page.getByLabelText('Password', { exact: true })
    await password.fill('long enough')
    answer({ 'auth:installation': () => ({ isNew: true, signInWays: [] }) })
    await expect.element(page.getByRole('heading', { name: 'Create your account' })).toBeVisible()
    await expect.element(password).toHaveAttribute('type', 'password')
  })

  test.each([
    [
      ['google', 'sso'],
      ['Continue with Google', 'Continue with SSO'],
    ],
    [[], []],
  ] as const)('of the ways to sign in, shows those of a server that has %j', async (signInWays, shown) => {
    answer({ 'auth:installation': () => ({ isNew: false, signInWays }) })
    await render(<App />)
    await expect.element(button('Sign in')).toBeVisible()
    // Compares the whole list, so an extra button or another order fails as well.
    expect(
      button(/^Continue/)
        .elements()
        .map(({ textContent }) => textContent),
    ).toEqual(shown)
    // For two ways, 2 && 1 expects one divider; for none, 0 && 1 expects zero.
    expect(page.getByText('or continue with').elements()).toHaveLength(shown.length && 1)
  })

  // The box is replaced by a note, and its default of being ticked mustn't get through: the
  // request has to carry `remember: false`.
  test('where nothing can be kept, nobody is offered to stay signed in', async () => {
    answer({ 'app:keeps-secrets': () => false, 'auth:sign-in-password': never })
    await render(<App />)
    await expect.element(page.getByText(/^Signed in until you quit: .* to stay signed in\.$/)).toBeVisible()
    await expect.element(page.getByRole('checkbox')).not.toBeInTheDocument()
    await email.fill(INES.email)
    await page.getByLabelText('Password', { exact: true }).fill('correct horse')
    await userEvent.keyboard('{Enter}')
    await expect
      .poll(() => callsOf('auth:sign-in-password'))
      .toEqual([[{ email: INES.email, password: 'correct horse', remember: false }]])
  })

  test('goes on in the browser, one way at a time, and can be given up', async () => {
    // Replaced by the promise's own resolve function as soon as the request is made, so the test
    // decides when the browser's answer comes.
    let end = (_: ReturnType<typeof refuse>) => {}
    answer({ 'auth:sign-in-google': () => new Promise(resolve => (end = resolve)) })
    await render(<App />)
    await button('Continue with Google').click()
    await expect.element(button('Waiting for the browser…')).toBeVisible()
    // The password form and the other ways are blocked alike, so no second try can start beside
    // the first.
    for (const other of ['Sign in', 'Continue with passkey', 'Continue with SSO', 'Forgot password?']) {
      await expect.element(button(other)).toBeDisabled()
    }
    await button('Cancel').click()
    await expect.element(button('Sign in')).toBeEnabled()
    // The answer comes after the try was given up. That try had turn 1 and Cancel has counted on
    // to 2, so its failure must not be shown.
    end(refuse('Timed out waiting for the sign-in in the browser.'))
    await expect.element(alert).not.toBeInTheDocument()
  })

  // The first Enter looks up the company's login and opens it at once. After the failure only the
  // opening is repeated: two sign-ins, but one lookup.
  test('finds the company’s login by the work email, and opens it again without asking', async () => {
    answer({
      'auth:sso-discover': () => ({ ok: true, providerId: 'saml.halden' }),
      'auth:sign-in-sso': () => refuse(''),
    })
    await render(<App />)
    // The blanks are there on purpose: the address has to arrive in the other form without them.
    await email.fill(` ${INES.email} `)
    await button('Continue with SSO').click()
    await expect.element(page.getByLabelText('Work email')).toHaveValue(INES.email)
    await userEvent.keyboard('{Enter}')
    await expect.element(alert).toHaveTextContent('We couldn’t sign you in with SSO.')
    await button('Open company login').click()
    await expect.poll(() => callsOf('auth:sign-in-sso')).toHaveLength(2)
    expect(callsOf('auth:sso-discover')).toHaveLength(1)
  })

  test('takes the address of an invitation unless another one is typed', async () => {
    const invite = { workspaceId: HALDEN.id, email: 'rui@halden.example' }
    await render(<App />)
    // Typed before the invitation arrives, which is the order in which it could be overwritten.
    await email.fill(INES.email)
    // Set before the push, so that the invitation is there when the application reacts to the
    // event and fetches it.
    answer({ 'deep-links:take-invite': () => invite })
    push('deep-links:invite', invite)
    await expect.element(page.getByText('Sign in with rui@halden.example to join')).toBeVisible()
    await expect.element(email).toHaveValue(INES.email)
  })
})

describe('the second factor', () => {
  // The password has been accepted already, so the application starts at the code.
  beforeEach(() => starts({ status: 'requires_2fa', user: INES }))

  test('takes six digits out of what is pasted, and starts over after a wrong code', async () => {
    // A refusal with a time to wait means that an earlier code is still under way, so the screen
    // says that one was sent and counts down from 42 seconds.
    answer({
      'auth:2fa-challenge': () => refuse('Wait 42 s.', { retryAfterMs: 42_000 }),
      'auth:2fa-verify': () => refuse('Invalid or expired code.'),
    })
    await render(<App />)
    const code = page.getByLabelText('Verification code')
    await expect.element(page.getByText('We already sent a code to your email.')).toBeVisible()
    // Any second from 49 down to 40 fits, because some time passes before the check.
    await expect.element(button(/^Resend code in 4\d s$/)).toBeDisabled()
    // Five digits once blank and dash are dropped, one too few to go on.
    await code.fill('12 34-5')
    await expect.element(button('Verify and continue')).toBeDisabled()
    // Seven digits: the first six are kept and the 7 is cut off.
    await code.fill('12 34-56 7')
    await expect.element(code).toHaveValue('123456')
    await button('Verify and continue').click()
    await expect.element(alert).toHaveTextContent('Invalid or expired code.')
    // The wrong code is removed and the field has the focus, so the next one can be typed right
    // away.
    await expect.element(code).toHaveValue('')
    await expect.element(code).toHaveFocus()
  })

  // Here the refusal has no time to wait, so nothing was sent. The sentence about a sent code may
  // appear only after the resend has succeeded.
  test('calls no code sent that wasn’t', async () => {
    answer({
      'auth:2fa-challenge': () => refuse('We couldn’t send the code.'),
      'auth:2fa-resend': () => ({ ok: true, message: '' }),
    })
    await render(<App />)
    await expect.element(alert).toHaveTextContent('We couldn’t send the code.')
    await expect.element(page.getByText(/code we sent to/)).not.toBeInTheDocument()
    await button('Resend code').click()
    await expect.element(page.getByText(/code we sent to/)).toBeVisible()
  })
})

test('a session that can’t be checked is tried again by itself', async () => {
  // Handed out one by one: first the failure, then the answer to the retry, which is due after 300
  // ms. Nobody presses a button in between.
  const states: AuthState[] = [
    {
      status: 'unavailable',
      user: null,
      error: { code: 'x', message: 'Can’t reach it.' },
      retryAfterMs: 300,
    },
    { status: 'unauthenticated', user: null },
  ]
  // A third request would stay pending instead of getting undefined.
  resetBridge({ 'auth:bootstrap': () => states.shift() ?? never() })
  await render(<App />)
  await expect.element(page.getByText('Can’t reach it.')).toBeVisible()
  await expect.element(page.getByRole('heading', { name: 'Sign in' })).toBeVisible()
})

// The user is asked to create a workspace, but the creation meets a conflict. The application then
// has to ask for the access again, and the second answer leads to another screen.
test('a workspace that somebody else has created meanwhile is looked for again', async () => {
  const setup = { ok: true, data: { status: 'setup_required', me: me(null) } } as const
  const answers = [setup, { ok: true, data: { status: 'invitation_required' } } as const]
  resetBridge({
    'auth:bootstrap': () => SIGNED_IN,
    'workspace:resolve': () => answers.shift() ?? never(),
    'workspace:create': () => ({ ok: false, error: { code: 'conflict', message: 'There is one.' } }),
  })
  await render(<App />)
  await page.getByLabelText('Workspace name').fill('Halden')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(`No invitation for ${INES.email}`)).toBeVisible()
})

describe('an invitation', () => {
  // The invitation for all tests in this group: Halden is the workspace to end up in, and North
  // the one that is open instead.
  const link = { workspaceId: HALDEN.id, email: 'ines@halden.example' }
  const north = workspace('North')
  // Access with `current` open. It is put into the list as well, as the first one.
  const ready = (current: typeof HALDEN, ...others: (typeof HALDEN)[]) =>
    ({ status: 'ready', me: me(current, [current, ...others]) }) as const

  test.each([
    ['already open', ready(HALDEN), 'success', 'Opened Halden Works, the'],
    ['to switch to', ready(north, HALDEN), 'success', 'Opened Halden Works, the'],
    [
      'open but not listed',
      { status: 'ready', me: me(HALDEN, []) } as const,
      'success',
      'Opened Halden Works, the',
    ],
    ['unknown', ready(north), 'info', 'This invite wasn’t found'],
    [
      'on a server that this application doesn’t know',
      { status: 'setup_required', me: { ...me(null), onOwnComputer: true } } as const,
      'info',
      'isn’t connected to one',
    ],
    ['not the user’s yet', { status: 'invitation_required' } as const, 'info', 'This invite wasn’t found'],
    [
      'closed',
      ready(north, { ...HALDEN, available: false, reason: 'not_a_member' }),
      'info',
      'no longer a member',
    ],
  ])('into a workspace that is %s', (_, access, tone, text) => {
    // `inviteNotice` gets no result of a switch here, so the case to switch to reads as a success.
    // In the case that is open but not listed, the name has to come from the open workspace, since
    // the list is empty.
    expect(inviteNotice(inviteOutcome(link, access))).toMatchObject({
      tone,
      text: expect.stringContaining(text),
    })
  })

  test('is for one address, in whatever case', () => {
    expect(isInvited(link, ' Ines@Halden.example')).toBe(true)
    expect(isInvited(link, 'rui@halden.example')).toBe(false)
    // Two empty addresses are equal, but an invitation without an address is for nobody.
    expect(isInvited({ ...link, email: '' }, '')).toBe(false)
  })

  test('opens its workspace once the right person is signed in, and can be tried again', async () => {
    // Gives the invitation once and null after that, so the application can't get the same link
    // twice.
    const pending = [link]
    const listed = { ok: true, data: ready(north, HALDEN) } as const
    // In the order of the requests: the start of the application, the check of the invitation,
    // which fails, and the check after "Try again".
    const answers = [listed, refuse('It took too long.'), listed]
    resetBridge({
      'auth:bootstrap': () => SIGNED_IN,
      'deep-links:take-invite': () => pending.pop() ?? null,
      'workspace:resolve': () => answers.shift()!,
      'workspace:select': () => ({ ok: true, data: ready(HALDEN, north) }),
    })
    await render(<App />)
    await expect.element(page.getByText('Couldn’t check the invite: It took too long.')).toBeVisible()
    await button('Try again').last().click()
    await expect
      .element(page.getByText('Opened Halden Works, the workspace you were invited to.'))
      .toBeVisible()
    await expect.element(button('Workspace Halden Works')).toBeVisible()
    // Exactly one selection: the first try ended at the failed check and never got as far as
    // switching.
    await vi.waitFor(() => expect(callsOf('workspace:select')).toEqual([[HALDEN.id]]))
  })
})

// 125 is 2 × 60 + 5. Full minutes leave out the seconds, and less than a minute leaves out the
// minutes.
test.each([
  [125, '2 min 5 s'],
  [120, '2 min'],
  [59, '59 s'],
])('%i seconds to wait are %s', (seconds, words) => expect(formatWait(seconds)).toBe(words))
