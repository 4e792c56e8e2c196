/*
 * Runs the whole app at the models page against a fake bridge and checks what the user reads
 * there, and which requests the page sends. `open` sets the bridge's answers before it renders the
 * app; a test overrides those it cares about. To play a change, a test first replaces the answers
 * with `answer`, then clicks, because the page reads its data again after a save. `callsOf` gives
 * the arguments of the calls made so far on one channel.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { PlovinModels } from '../../../main/integrations/answers'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf } from '../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { recordOf } from '../../integrations/for-tests'
import { AWAY, statusOf } from '../../integrations/setup/ollama/for-tests'
import { App } from '../../ui/app/app'

/**
 * Nobody has chosen a model, yet 'large' is in effect. `opencode` is the main process's own
 * verdict, which the banner prefers to working it out itself.
 */
const MODELS: PlovinModels = {
  models: ['large', 'small'].map(id => ({
    id,
    type: null,
    contextWindow: 200_000,
    group: null,
    toolUse: true,
    toolQuality: null,
    capabilities: [],
    pricing: null,
  })),
  chosen: null,
  effective: 'large',
  error: null,
  opencode: { provider: 'plovin_platform', model: 'large' },
}

/**
 * By default both providers are connected and Ollama's status can be read. `answers` is spread
 * last, so a test's own answer replaces the default of the same name.
 */
async function open(answers: Parameters<typeof answer>[0] = {}) {
  await openProjectScreen('/settings/models', {
    'integrations:list': () => ok([recordOf('plovin_platform'), recordOf('ollama')]),
    'integrations:plovin-models': () => ok(MODELS),
    'integrations:mcp-status': () => statusOf(),
    'integrations:mcp-configure': () => statusOf(),
    'integrations:test-connection': () => refused('Not asked.'),
    ...answers,
  })
  // The app asks for its data as soon as it renders, so the answers have to be in place before.
  await render(<App />)
}

/**
 * A locator looks for its element at each use, so it can be made before anything is rendered and
 * still finds the banner after it changes. It also keeps the checks to the banner, as the cards
 * name the providers too.
 */
const summary = page.getByRole('region', { name: 'What OpenCode runs on' })

test('says what OpenCode runs on, and tells the workspace of every change', async () => {
  await open()
  await expect.element(summary.getByText('OpenCode runs on the Plovin Platform')).toBeVisible()
  await expect.element(page.getByText('Ollama 0.12.6 · on this computer')).toBeVisible()
  await expectAccessible()

  // The reads have to answer with the new order as well, not just the save: the banner changes
  // through the reload that follows.
  answer({
    'integrations:plovin-models': () =>
      ok({ ...MODELS, opencode: { provider: 'ollama', model: 'ollama/coder' } }),
    'integrations:mcp-configure': () => statusOf({ primary: 'ollama' }),
    'integrations:mcp-status': () => statusOf({ primary: 'ollama' }),
  })
  await page.getByRole('radio', { name: 'Ollama' }).click()
  await expect.element(summary.getByText('OpenCode runs on Ollama')).toBeVisible()
  await expect.element(summary.getByText('No Plovin credits')).toBeVisible()
  // One save, with nothing but the changed field.
  expect(callsOf('integrations:mcp-configure')).toEqual([['ollama', { primary: 'ollama' }]])
  // Polled, because the page starts this test after the save without waiting for it.
  await expect.poll(() => callsOf('integrations:test-connection')).toEqual([['ollama']])

  answer({ 'integrations:plovin-set-model': chosen => ok({ ...MODELS, chosen, effective: chosen }) })
  // The platform's card comes before Ollama's on the page, so the first field is the platform's.
  await page.getByLabelText('Default model').first().selectOptions('small')
  // Only the last call counts here: the list still holds the test of Ollama from the step before.
  await expect.poll(() => callsOf('integrations:test-connection').at(-1)).toEqual(['plovin_platform'])
})

test('with nothing set up, it says what to do', async () => {
  const error = 'The Plovin Platform has no chat model that calls tools.'
  // `effective` is null too, so the platform's card shows the error and not 'Gateway answering'.
  const none = { ...MODELS, models: [], effective: null, error }
  await open({
    'integrations:list': () => ok([]),
    'integrations:plovin-models': () =>
      ok({ ...none, opencode: { provider: 'plovin_platform', model: null } }),
    'integrations:mcp-status': () => statusOf({ ...AWAY, saved: false }),
  })
  await expect.element(summary.getByText('No provider can take OpenCode’s turns')).toBeVisible()
  await expect.element(page.getByText(/^Set up Ollama below/)).toBeVisible()
  // The address form is open without a click, since Ollama was never saved and doesn't answer.
  await expect.element(page.getByLabelText('Server address')).toBeVisible()
  await expectAccessible()
})

// A refused status leaves Ollama null for the summary, which then relies on the platform's answer
// alone.
test('an Ollama that can’t be checked leaves the rest of the page', async () => {
  await open({ 'integrations:mcp-status': () => refused('The settings are locked.') })
  await expect.element(page.getByText('Couldn’t check Ollama on this computer.')).toBeVisible()
  await expect.element(page.getByText('The settings are locked.')).toBeVisible()
  await expect.element(summary.getByText('With your Plovin credits.')).toBeVisible()
})
