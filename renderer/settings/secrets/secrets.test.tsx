/*
 * Drives the whole application in a browser at the vault's settings page, with a fake bridge in
 * place of the main process. Each test sets the bridge's answers before it renders `App`, acts
 * through accessible names, and then checks the screen or, with `callsOf`, what was sent. `open`
 * does the first steps for tests whose vault loads; the test of a failed load does them itself.
 * Answers can be swapped midway with `answer`, and events are sent with `push`.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { App } from '../../ui/app/app'
import { SECRETS, secretOf, vaultOf } from '../for-tests'

/**
 * Exact names matter: `Rotate` would otherwise also match `Rotate STRIPE_SECRET_KEY` and `Rotate
 * master key`.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const row = (name: string) => page.getByRole('row', { name, exact: true })

/**
 * `answers` is spread last, so a test can add channels or replace `vault:list` itself. The wait
 * for the Vault region ends once the list was answered well, since the card is drawn only with a
 * loaded state; with a refused list it would fail.
 */
async function open(state = vaultOf(SECRETS), answers: Parameters<typeof answer>[0] = {}) {
  await openProjectScreen('/settings/secrets', { 'vault:list': () => ok(state), ...answers })
  await render(<App />)
  await expect.element(page.getByRole('region', { name: 'Vault' })).toBeVisible()
}

test('the vault tells what is due, and which secrets are someone else’s', async () => {
  await open()
  const vault = page.getByRole('region', { name: 'Vault' })
  // Figures and labels have no spaces between them in the text content. A stage counts once, which
  // makes four: 6, 7, 8 of one secret and 6, 8, 10 of another give 6, 7, 8, 10.
  await expect.element(vault).toHaveTextContent(/3secrets1rotation overdue4stages reading/)
  await expect
    .element(vault.getByText('Master key rotated 12 days ago. Next automatic rotation in 78 days.'))
    .toBeVisible()
  await expect
    .element(row('WAREHOUSE_LABEL_PRINTER_ACCESS_TOKEN'))
    .toHaveTextContent(/only their computers can pass it to stages/)
  await expect.element(row('SENTRY_DSN')).toHaveTextContent(/06 · 08 · 10/)
  await expect.element(row('SENTRY_DSN').getByTitle(/^06 · \w.*10 · \w/s)).toBeVisible()
  await expectAccessible()
  await page.getByRole('radio', { name: 'Project 1' }).click()
  await expect.element(row('SENTRY_DSN')).not.toBeInTheDocument()
})

test('a vault that couldn’t be opened is tried again, also by itself when the connection is back', async () => {
  await openProjectScreen('/settings/secrets', { 'vault:list': () => refused('It took too long.') })
  await render(<App />)
  await button('Try again').click()
  await expect.poll(() => callsOf('vault:list')).toHaveLength(2)
  await expect.element(page.getByText('Couldn’t load the vault.')).toBeVisible()
  answer({ 'vault:list': () => ok(vaultOf(SECRETS)) })
  const state = { since: Date.now(), nextCheckAt: null, checking: false }
  // Going offline and then online is what sets off the reload; the new answer from above just
  // waits until then.
  push('connectivity:changed', { ...state, online: false })
  await expect.element(page.getByText('No internet connection.')).toBeVisible()
  push('connectivity:changed', { ...state, online: true })
  await expect.element(row('SENTRY_DSN')).toBeVisible()
})

test('a new secret keeps every line of its value; a refusal keeps what was typed', async () => {
  await open(vaultOf([]), { 'vault:create': () => refused('GIT_KEY is reserved for the stage environment.') })
  await button('New secret').first().click()
  // After `git ey` the field reads GIT_EY, and two steps left put the caret before the E. If
  // rewriting the name moved the caret to the end, the K would land there and give GIT_EYK.
  await userEvent.keyboard('git ey{ArrowLeft}{ArrowLeft}k')
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveValue('GIT_KEY')
  const value = page.getByRole('textbox', { name: 'Value' })
  await value.fill('-----BEGIN-----\nabc\n-----END-----')
  // A password input holds a single line, so the field for a value of several lines is masked by
  // this style instead.
  expect(getComputedStyle(value.element()).getPropertyValue('-webkit-text-security')).toBe('disc')
  await userEvent.keyboard('{Escape}')
  await button('Keep editing').click()
  await expect.element(button('Encrypt and save')).toBeDisabled()
  // Stage 08 is picked before 06, yet the request below has 6 before 8.
  await page.getByRole('checkbox', { name: 'Stage 08' }).click()
  await page.getByRole('checkbox', { name: 'Stage 06' }).click()
  await expectAccessible()
  await value.click()
  // Enter submits from the value field rather than adding a line: the value sent below still has
  // its three lines.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('GIT_KEY is reserved')
  expect(callsOf('vault:create')).toEqual([
    [
      {
        name: 'GIT_KEY',
        value: '-----BEGIN-----\nabc\n-----END-----',
        scope: 'workspace',
        projectId: null,
        stages: [6, 8],
      },
    ],
  ])
  answer({ 'vault:create': () => ok(vaultOf([secretOf('GIT_KEY')])) })
  await button('Encrypt and save').click()
  await expect.element(page.getByText('GIT_KEY was encrypted on this computer and saved.')).toBeVisible()
  await expect.element(row('GIT_KEY')).toBeVisible()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

test('a value is rotated with its stages only when they changed, and deleted after a question', async () => {
  await open(vaultOf(SECRETS), {
    'vault:rotate': () => ok(vaultOf(SECRETS)),
    'vault:remove': () => ok(vaultOf(SECRETS.slice(1))),
  })
  // The fake answers with the same secrets, so the second round starts from stages 6, 7 and 8
  // again. Adding stage 1 then sends the full list, in order, and not just the addition.
  for (const more of [false, true]) {
    await button('Rotate STRIPE_SECRET_KEY').click()
    await userEvent.keyboard('sk_live_12345')
    if (more) await page.getByRole('checkbox', { name: 'Stage 01' }).click()
    await button('Rotate').click()
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  }
  expect(callsOf('vault:rotate').map(([, value]) => value)).toEqual([
    { value: 'sk_live_12345' },
    { value: 'sk_live_12345', stages: [1, 6, 7, 8] },
  ])
  await button('Delete STRIPE_SECRET_KEY').click()
  await expect.element(page.getByText(/^Stages 06–08 of every project stop receiving/)).toBeVisible()
  await button('Delete secret').click()
  await expect.element(row('STRIPE_SECRET_KEY')).not.toBeInTheDocument()
})

test('who may not manage secrets sees them, and why nothing can be done', async () => {
  await open(vaultOf(SECRETS, { canManage: false }))
  await expect.element(page.getByTitle('Only admins add secrets.')).toBeDisabled()
  await expect.element(button('Rotate SENTRY_DSN')).toBeDisabled()
  await expect.element(button('Rotate master key')).toBeDisabled()
})

test.each([
  ['New secret', []],
  ['Rotate SENTRY_DSN', SECRETS],
])('where no value can be kept, “%s” asks for none', async (name, secrets) => {
  // An empty vault has a New secret button at the top and another in the empty state; `last` takes
  // the latter.
  await open(vaultOf(secrets, { keyError: 'New secrets can’t be kept: this computer has no keyring.' }))
  await expect.element(button(name).last()).toBeDisabled()
})

test('a lost key can be replaced, by who looks after the secrets', async () => {
  const keyError = 'This computer can’t read your Plovin Platform key: the store was reset.'
  await open(vaultOf(SECRETS, { keyError, keyLost: true }), {
    'vault:begin-anew': () => ok(vaultOf(SECRETS)),
  })
  await expectAccessible()
  await button('Begin anew').click()
  await expect.element(page.getByText('You have a new key.')).toBeVisible()
  await expect.element(page.getByText(keyError)).not.toBeInTheDocument()
})
