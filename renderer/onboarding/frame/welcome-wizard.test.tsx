/*
 * Renders the whole application for a signed-in person and checks when the welcome appears, how it
 * moves between its steps and how it ends. What the bridge answers for the kept record decides the
 * start: null begins afresh, a record goes on at its step, and a failure leaves the welcome out.
 * The results are read from the screen and from the states sent to be saved.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { OnboardingState } from '../../../main/pipeline/onboarding/state'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, resetBridge } from '../../for-tests/fake-bridge'
import { card, me, SIGNED_IN } from '../../for-tests/people'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'

/** Somebody who has closed the application at the third step. */
const BEGUN: OnboardingState = {
  step: 'integrations',
  steps: { repository: 'done', template: 'skipped' },
  templateId: null,
  startedAt: '2026-03-01T10:00:00.000Z',
  finishedAt: null,
}

// No record is kept by default, so a test begins at the first step unless it answers otherwise
// before rendering.
beforeEach(() => {
  localStorage.clear()
  resetBridge({
    'auth:bootstrap': () => SIGNED_IN,
    'workspace:resolve': () => ({ ok: true, data: { status: 'ready', me: me() } }),
    'pipeline:list-projects': () => ({ ok: true, data: [card('Tidewatch')] }),
    'onboarding:get': () => null,
    'onboarding:save': (_, state) => state,
    'onboarding:device': () => ({ model: 'Workbook 14', os: 'Debian 13' }),
  })
})
// The router is one object shared by the tests of this file, so the place where a test ended must
// not become the start of the next.
afterEach(async () => {
  localStorage.clear()
  await router.navigate('/')
})

const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * The first argument of a save is the id of the user; the state is the second.
 */
const savedStates = () => callsOf('onboarding:save').map(([, state]) => state as OnboardingState)

test('a person goes on where they stopped, and can go back to what they have seen', async () => {
  answer({ 'onboarding:get': () => BEGUN })
  await render(<App />)
  await expect.element(page.getByText('Welcome, Ines. Let’s get this device ready.')).toBeVisible()
  await expect.element(page.getByText('Step 3 of 4')).toBeVisible()
  await expect.element(page.getByText('Workbook 14 · Debian 13')).toBeVisible()
  // A skipped step can be opened again. The fourth can't, as it has no outcome and lies after the
  // current one.
  await expect.element(button(/^Set up pipeline template Skipped/)).toBeEnabled()
  await expect.element(button(/^Import or create project/)).toBeDisabled()
  await expectAccessible()

  await button(/^Set up repository Done/).click()
  await expect.element(page.getByText('Step 1 of 4')).toBeVisible()
  // Going back changes the step alone. The outcomes noted before stay, which is what keeps the
  // later steps reachable.
  expect(savedStates().at(-1)).toEqual({ ...BEGUN, step: 'repository' })
})

test('a double click is one step', async () => {
  await render(<App />)
  // The second click carries a detail of 2 and is ignored by the footer. Otherwise it would fall
  // on the same button of the template step, and a second state would be saved.
  await button('Skip this step').dblClick()
  await expect.element(page.getByText('Step 2 of 4')).toBeVisible()
  expect(savedStates()).toEqual([
    expect.objectContaining({ step: 'template', steps: { repository: 'skipped' } }),
  ])
})

test('all of it can be set aside, once for all', async () => {
  await render(<App />)
  await button('Skip setup for now').click()
  await expect.element(page.getByRole('heading', { name: 'Projects', exact: true })).toBeVisible()
  // Setting it aside notes no outcome for the step: only the time of the end is added, and that
  // alone makes the welcome count as done.
  expect(savedStates()).toEqual([
    expect.objectContaining({ step: 'repository', steps: {}, finishedAt: expect.stringMatching(/Z$/) }),
  ])
})

test('nobody is held up when the record can’t be read', async () => {
  answer({ 'onboarding:get': () => Promise.reject(new Error('gone')) })
  await render(<App />)
  await expect.element(page.getByRole('heading', { name: 'Projects', exact: true })).toBeVisible()
  // Nothing may be written here, since a fresh state would overwrite a record that merely couldn't
  // be read this time.
  expect(savedStates()).toEqual([])
})
