/*
 * Drives the Ollama panel inside the whole application, with the main process replaced by answers
 * of a fake bridge. The tests vary one working status and follow the panel from an unsaved server
 * to changes on a connected one. They check both what is visible and the exact inputs sent, since
 * a change must carry only its own fields. Saving and testing are refused until a test gives
 * another answer.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../ui/kit/tokens.css'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf } from '../../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../../for-tests/project-screen'
import { App } from '../../../ui/app/app'
import { recordOf } from '../../for-tests'
import { ACCESS, AWAY, statusOf } from './for-tests'

/**
 * Sets the answers before rendering, as the first screen already depends on them. With connected
 * true, the workspace lists Ollama, and later changes are followed by a test.
 */
async function open(status: ReturnType<typeof statusOf>, connected = false) {
  await openProjectScreen('/integrations?tool=ollama', {
    'integrations:list': () => ok(connected ? [recordOf('ollama')] : []),
    'integrations:list-checks': () => ok([]),
    'pipeline:integrations-summary': () => ok({ connected: 1, mostUrgent: null }),
    'integrations:mcp-status': () => status,
    'integrations:mcp-configure': () => refused('Use an http:// or https:// address.'),
    'integrations:test-connection': () => refused('Not asked.'),
  })
  await render(<App />)
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const inputs = () => callsOf('integrations:mcp-configure').map(([, input]) => input)

// The address is known only because the server answered. The model picker stays hidden until it is
// saved, and connecting sends the address before it runs the test.
test('a server that answers by itself is saved when it is connected', async () => {
  await open(statusOf({ saved: false }))
  await expect.element(page.getByText(/^2 of 3 models call tools · picked automatically/)).toBeVisible()
  await expect.element(page.getByLabelText('Default model')).not.toBeInTheDocument()
  await expectAccessible()
  answer({ 'integrations:mcp-configure': () => statusOf() })
  await button('Connect Ollama').click()
  await expect.poll(() => callsOf('integrations:test-connection')).toEqual([['ollama']])
  expect(inputs()).toEqual([{ url: ACCESS.url }])
})

// The patterns are anchored at the start because the sentence on the running model comes first
// when the context is short. 4,096 is below the minimum of 32,768 and warns; 32,768 itself isn't,
// so only the general advice is left. With local false the note appears just because the context
// is too short.
test.each([
  ['as long as nothing is known', { loadedContext: null }, /^Coding agents need a long context: set .* 32k/],
  ['that is too short', { loadedContext: 4096 }, /^Ollama runs coder with .* of 4,096 tokens\. Coding/],
  ['that is too short elsewhere', { loadedContext: 4096, local: false }, /^Ollama runs coder with .* set/],
  ['that is enough', { loadedContext: 32_768 }, /^Coding .*OLLAMA_CONTEXT_LENGTH=32768\)\.$/],
])('a context %s is told', async (_, access, text) => {
  await open(statusOf(access), true)
  await expect.element(page.getByText(text)).toBeVisible()
})

test('where nothing answers, another server can be typed, and stays typed when it is refused', async () => {
  await open(statusOf({ ...AWAY, saved: false }))
  // The form opened by itself here, so there is nothing to go back to.
  await expect.element(button('Cancel')).not.toBeInTheDocument()
  await page.getByLabelText('Server address').fill(' ftp://models ')
  await page.getByLabelText('API key (optional)').fill('secret')
  await button('Save and check').click()
  await expect.element(page.getByText('Use an http:// or https:// address.')).toBeVisible()
  await expect.element(page.getByLabelText('Server address')).toHaveValue(' ftp://models ')
  // The address was trimmed for sending, while the field keeps what was typed.
  expect(inputs()).toEqual([{ url: 'ftp://models', key: 'secret' }])
})

test('models and providers are chosen once it is set up, and the workspace hears of it', async () => {
  // The saved choice isn't among the models of the server, which the picker has to show instead of
  // falling back to the automatic option.
  await open(statusOf({ chosen: 'gone', key: true }), true)
  answer({ 'integrations:mcp-configure': () => statusOf({ chosen: 'older', key: true }) })
  const picker = page.getByLabelText('Default model')
  await expect.element(picker).toHaveDisplayValue('gone (no longer on the server)')
  await picker.selectOptions('older')
  // Waiting for the test after each change also makes sure that the change is finished before the
  // next click. The count rises from 1 to 3 over the three changes.
  await expect.poll(() => callsOf('integrations:test-connection').length).toBe(1)
  await page.getByRole('radio', { name: /^Ollama/ }).click()
  await expect.poll(() => callsOf('integrations:test-connection').length).toBe(2)
  await page.getByLabelText(/^Fall back to Ollama/).click()
  await expect.poll(() => callsOf('integrations:test-connection').length).toBe(3)

  await button('Use another server').click()
  await page.getByLabelText('Remove the saved key').click()
  await button('Save and check').click()
  await expect.element(button('Use another server')).toBeVisible()
  // Four separate inputs in the order of the clicks. Removing the key sends the address too,
  // because both belong to the same form.
  expect(inputs()).toEqual([
    { model: 'older' },
    { primary: 'ollama' },
    { fallback: true },
    { url: ACCESS.url, clearKey: true },
  ])
})
