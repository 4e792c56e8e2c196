/*
 * Runs the whole application in a browser against a fake bridge and checks the Obsidian panel from
 * the outside. Each test builds a status with statusOf, hands it to open as the bridge's first
 * answers, then acts as the user would. Configuring and testing are refused by default, so a test
 * that needs them to succeed has to swap in its own answer before the click. What the panel sent
 * is read back from the recorded calls.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../ui/kit/tokens.css'
import type { ConnectorApp, ObsidianAccess } from '../../../../common/connections'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf } from '../../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../../for-tests/project-screen'
import { App } from '../../../ui/app/app'
import { recordOf, serviceOf } from '../../for-tests'

/**
 * An installed and running application, so that cases need to name only what differs.
 */
const APP: ConnectorApp = {
  name: 'Obsidian',
  installed: true,
  version: '1.9.14',
  path: '/opt/Obsidian/obsidian',
  running: true,
  account: null,
  document: null,
  downloadUrl: 'https://obsidian.md/download',
}

/**
 * The state in which all is set up: the plugin serves MCP and a key is saved without an error.
 */
const ACCESS: ObsidianAccess = {
  vaults: [],
  plugin: { url: 'https://127.0.0.1:27124', version: '4.0.2', mcp: true },
  key: true,
  keyError: null,
  entries: 1,
  export: { enabled: false, folder: 'Plovin' },
}

/**
 * Lays the overrides on the working state and derives authorized from the result, so the two can't
 * contradict each other. With key false, for example, authorized is false too.
 */
const statusOf = (more: Partial<ObsidianAccess> = {}, app: Partial<ConnectorApp> = {}) => {
  const obsidian = { ...ACCESS, ...more }
  const authorized = obsidian.key && !obsidian.keyError && obsidian.plugin !== null
  return ok(serviceOf({ toolId: 'obsidian', kind: 'plugin', authorized, app: { ...APP, ...app }, obsidian }))
}

/**
 * The answers have to be in place before the application renders, because it asks for the status
 * as it loads.
 */
async function open(status: ReturnType<typeof statusOf>, connected = false) {
  await openProjectScreen('/integrations?tool=obsidian', {
    'integrations:list': () => ok(connected ? [recordOf('obsidian')] : []),
    'integrations:list-checks': () => ok([]),
    'pipeline:integrations-summary': () => ok({ connected: 1, mostUrgent: null }),
    'integrations:mcp-status': () => status,
    'integrations:mcp-configure': () => refused('Obsidian rejected the key.'),
    'integrations:test-connection': () => refused('Not asked.'),
  })
  await render(<App />)
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Each recorded call is a pair; only its second part, the input, matters here.
 */
const inputs = () => callsOf('integrations:mcp-configure').map(([, input]) => input)

// One row for each stage of the setup, from nothing installed to ready to connect. The empty
// overrides in the last row leave the working state as it is.
test.each([
  ['Download Obsidian', { plugin: null, key: false }, { installed: false, running: false, path: null }],
  ['Open Obsidian', { plugin: null, key: false }, { running: false }],
  ['Show the plugin in Obsidian', { plugin: null, key: false }, {}],
  [
    'Show the plugin in Obsidian',
    { plugin: { url: ACCESS.plugin!.url, version: '3.2.0', mcp: false }, key: false },
    {},
  ],
  ['Connect Obsidian', {}, {}],
])('leads on with “%s”', async (name, access, app) => {
  await open(statusOf(access, app))
  // The title of a step can have the same words, as with "Open Obsidian". The button comes after
  // the steps, so the last match is taken.
  await expect.element(page.getByText(name, { exact: true }).last()).toBeVisible()
  await expect.element(page.getByLabelText('API key')).not.toBeInTheDocument()
})

test('a key is asked for until one works', async () => {
  await open(statusOf({ key: false }))
  await expect.element(page.getByLabelText('API key')).toHaveFocus()
  await expectAccessible()
  await page.getByLabelText('API key').fill(' ')
  await expect.element(button('Save and check')).toBeDisabled()
  // The spaces around the key stay in the field after the refusal but are missing from the input
  // that was sent.
  await page.getByLabelText('API key').fill(' wrong ')
  await button('Save and check').click()
  await expect.element(page.getByText('Obsidian rejected the key.')).toBeVisible()
  await expect.element(page.getByLabelText('API key')).toHaveValue(' wrong ')
  // From here the same key is accepted, so the second click goes through without typing anything
  // again.
  answer({ 'integrations:mcp-configure': () => statusOf() })
  await button('Save and check').click()
  await expect.element(page.getByText('1 item at the vault root')).toBeVisible()
  expect(inputs()).toEqual([{ key: 'wrong' }, { key: 'wrong' }])
  await button('Change the API key').click()
  await button('Cancel').click()
  await expect.element(button('Change the API key')).toBeVisible()
})

test('documents are exported to the folder that the user names', async () => {
  await open(statusOf(), true)
  const save = button('Save')
  await expect.element(page.getByText('Export the specs to Obsidian')).toBeVisible()
  await expect.element(save).not.toBeInTheDocument()
  await page.getByLabelText(/^Export the specs/).click()
  // A lone slash names no folder, so the preview starts directly with the project.
  await page.getByLabelText('Vault folder').fill('/')
  await expect.element(page.getByText('…/<project>/')).toBeVisible()
  await page.getByLabelText('Vault folder').fill(' Work/ ')
  answer({
    'integrations:mcp-configure': () => statusOf({ export: { enabled: true, folder: 'Work' } }),
  })
  await save.click()
  await expect.poll(() => callsOf('integrations:test-connection')).toEqual([['obsidian']])
  // Only the spaces were trimmed before sending; the slash goes along. The field then takes over
  // "Work" from the answer.
  expect(inputs()).toEqual([{ export: { enabled: true, folder: 'Work/' } }])
  await expect.element(save).not.toBeInTheDocument()
  await expect.element(page.getByLabelText('Vault folder')).toHaveValue('Work')
})
