/*
 * Drives the dialog in a browser page, with a fake bridge in the place of the main process. The
 * fake save answers with the overrides it was sent as the project's new state, so a test can
 * follow them from the fields to the bridge and on to `onSaved`. Saving, resetting, running once
 * and a failed read are each taken through a failure or invalid input first, and then to the point
 * where the user can go on.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../ui/kit/tokens.css'
import {
  resolveTestingPolicy,
  type TestingOverrides,
  type TestingPolicyState,
} from '../../../../main/core/bridge/testing-policy'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf, resetBridge } from '../../../for-tests/fake-bridge'
import { ok, refused } from '../../../for-tests/project-screen'
import { TestSettingsDialog } from './test-settings-dialog'

/**
 * The effective policy comes from the real resolver, so the summary is tested with the rules the
 * app uses: rounds of 2 and nothing else give 90 minutes, balanced, 2 rounds.
 */
const stateOf = (project: TestingOverrides): TestingPolicyState => ({
  projectId: 'prj_1',
  project,
  effective: resolveTestingPolicy({ project, appTimeoutMinutes: 90 }),
  appTimeoutMinutes: 90,
})

// The project sets only its rounds, and to 2 rather than the default 3, so a 2 on the screen must
// come from what was saved.
beforeEach(() =>
  resetBridge({
    'testing:policy': () => ok(stateOf({ llmReviewRounds: 2 })),
    'testing:save-policy': (_, overrides) => ok(stateOf(overrides)),
  }),
)

const button = (name: string) => page.getByRole('button', { name, exact: true })
const limit = () => page.getByLabelText('Time limit per test step')
const open = async (more: Partial<Parameters<typeof TestSettingsDialog>[0]> = {}) => {
  const onClose = vi.fn()
  await render(<TestSettingsDialog projectId="prj_1" onClose={onClose} {...more} />)
  return onClose
}

test('what is set is kept for the project', async () => {
  const onSaved = vi.fn()
  const onClose = await open({ onSaved })
  await expect.element(limit()).toHaveFocus()
  await expect
    .element(page.getByText('Next run: 90 min per step (app default) · LLM review: balanced, up to 2 rounds'))
    .toBeVisible()
  await expect.element(page.getByRole('radio', { name: 'Balanced (recommended)' })).toBeChecked()
  await expect.element(page.getByRole('radio', { name: '2' })).toBeChecked()
  // Without `onRunOnce` the button is left out, not merely disabled.
  await expect.element(button('Run once with these settings')).not.toBeInTheDocument()
  await expectAccessible()

  // No click is needed, since the field has the focus. Enter must not save the 4: the calls
  // counted at the end hold one save only.
  await userEvent.keyboard('4{Enter}')
  await expect.element(page.getByText('Enter a whole number of minutes from 5 to 360.')).toBeVisible()
  await expect.element(button('Save for this project')).toBeDisabled()
  await page.getByRole('radio', { name: 'Strict' }).click()
  await expect.element(page.getByRole('radio', { name: '2' })).toBeDisabled()
  await limit().click()
  // Joins the 4 that is still in the field, which makes 45.
  await userEvent.keyboard('5{Enter}')
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce())
  // The limit is now a number, and the rounds are kept although Strict disabled them.
  const overrides = { timeoutMinutes: 45, llmReview: 'strict', llmReviewRounds: 2 }
  expect(callsOf('testing:save-policy')).toEqual([['prj_1', overrides]])
  expect(onSaved).toHaveBeenCalledWith(expect.objectContaining({ project: overrides }))
})

test('a project goes back to the defaults, whatever is typed', async () => {
  answer({ 'testing:save-policy': () => refused('The disk is full.') })
  const onClose = await open()
  // Text that is no valid limit must not hold up a reset, and must survive one that is refused.
  await limit().fill('soon')
  await button('Reset to defaults').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('The disk is full.')
  await expect.element(limit()).toHaveValue('soon')
  answer({ 'testing:save-policy': () => ok(stateOf({})) })
  await button('Reset to defaults').click()
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce())
  expect(callsOf('testing:save-policy').at(-1)).toEqual(['prj_1', {}])
})

test('one run goes by what is shown, and the project keeps its own', async () => {
  answer({ 'testing:policy': () => ok(stateOf({})) })
  const onRunOnce = vi.fn(async () => null as { code: string; message: string } | null)
  // Refuses the first start only; the next one gets null, which means that the run has started.
  onRunOnce.mockResolvedValueOnce({ code: 'conflict', message: 'The checks are already running.' })
  const onClose = await open({ onRunOnce })
  // The project has nothing of its own here, so there is nothing to clear.
  await expect.element(button('Reset to defaults')).toBeDisabled()
  await button('Run once with these settings').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('The checks are already running.')
  expect(onClose).not.toHaveBeenCalled()
  await button('Run once with these settings').click()
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce())
  // The app's limit and the defaults, spelled out although the project sets none of them.
  expect(onRunOnce).toHaveBeenCalledWith({ timeoutMinutes: 90, llmReview: 'balanced', llmReviewRounds: 3 })
  expect(callsOf('testing:save-policy')).toEqual([])
})

test('settings that can’t be read can’t be saved over', async () => {
  answer({
    'testing:policy': () => {
      // Throws instead of refusing, so there is no message, and the notice has to appear all the
      // same.
      throw new Error('gone')
    },
  })
  await open()
  await expect.element(page.getByText('Couldn’t read the test settings')).toBeVisible()
  await expect.element(button('Save for this project')).toBeDisabled()
  answer({ 'testing:policy': () => ok(stateOf({})) })
  await button('Try again').click()
  // The field exists only once the second read has succeeded, so its focus shows that the form has
  // replaced the notice.
  await expect.element(limit()).toHaveFocus()
})
