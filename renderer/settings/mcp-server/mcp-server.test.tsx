/*
 * Drives the MCP server page in a real browser through the whole app, with the main process
 * replaced by answers per bridge channel. Each test opens the page in a given server state, acts
 * as a user would, and checks both the visible texts and the calls that went over the bridge. A
 * later `answer` replaces a channel's reply while the page is open, which is how a change from
 * outside is played.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import { DEFAULT_MCP_PREFS } from '../../../main/core/bridge/mcp-server'
import type { McpActivity, McpServerStatus } from '../../../main/mcp-support/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf } from '../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { App } from '../../ui/app/app'

/**
 * The defaults with nothing running: without an address and a token there are no client configs
 * either.
 */
const OFF: McpServerStatus = {
  ...DEFAULT_MCP_PREFS,
  running: false,
  listenPort: null,
  url: null,
  token: null,
  stdio: null,
}

/**
 * One port serves as the saved one, the listening one and the one in the address, so the three
 * agree unless a test overrides them.
 */
const running = (token = 'first-token', port = 47_821): McpServerStatus => ({
  ...OFF,
  enabled: true,
  port,
  running: true,
  listenPort: port,
  url: `http://127.0.0.1:${port}/mcp`,
  token,
  stdio: { command: '/usr/bin/node', args: ['/home/ines/plovin/bridge-tool/mcp-bridge.mjs'], env: {} },
})

const CALLS: McpActivity[] = [
  { at: '2026-03-05T14:07:12.000Z', client: 'claude-code', tool: 'approve_stage', outcome: 'denied' },
  { at: '2026-03-05T14:06:02.000Z', client: 'codex-mcp-client', tool: 'list_projects', outcome: 'ok' },
]

/**
 * Exact, because 'Copy' would otherwise also match 'Copy token'.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const region = (name: string) => page.getByRole('region', { name, exact: true })
const listen = () => page.getByRole('switch', { name: 'Listen on this computer' })
const port = () => page.getByRole('textbox', { name: 'Port' })

/**
 * The given answers are spread last and can replace the two defaults.
 */
async function open(status = OFF, answers: Parameters<typeof answer>[0] = {}) {
  await openProjectScreen('/settings/mcp-server', {
    'mcp-server:get': () => status,
    'mcp-server:activity': () => CALLS,
    ...answers,
  })
  await render(<App />)
  // The status and the calls arrive separately from the first render. Waiting for a row from
  // `CALLS` ensures that a test starts with loaded activity.
  await expect.element(page.getByText('approve_stage · claude-code')).toBeVisible()
}

test('whoever copies a token that only holds until the next start is told so', async () => {
  await open(running(), { 'app:keeps-secrets': () => false })
  // The pattern spans the warning's own words and the reason inserted after them, so it fails if
  // either is lacking.
  await expect.element(page.getByText(/makes a new token.* this computer has no keyring\./)).toBeVisible()
})

test('once switched on, the page gives each client what it needs, and a new token to all of them', async () => {
  await open(OFF, {
    'mcp-server:set': () => ok(running()),
    'mcp-server:regenerate-token': () => ok(running('second-token')),
  })
  await expect.element(page.getByText('No client can connect until the server is listening.')).toBeVisible()
  await expect.element(page.getByLabelText('Bearer token')).not.toBeInTheDocument()
  await listen().click()
  // The outer list holds the calls and the inner one each call's arguments: one call with one
  // object that names only the changed setting.
  expect(callsOf('mcp-server:set')).toEqual([[{ enabled: true }]])
  await expect.element(page.getByText('Listening at http://127.0.0.1:47821/mcp')).toBeVisible()
  await expectAccessible()

  // Records the texts and keeps the test from writing to the real clipboard.
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  await region('Cursor (mcp.json)').getByRole('button').click()
  await region('Claude Code').getByRole('button').click()
  await expect.element(region('Claude Code').getByRole('button')).toHaveTextContent('Copied')
  // “Copied” doesn't contain “Copy”, so this partial match does prove that the first button was
  // reset.
  await expect.element(region('Cursor (mcp.json)').getByRole('button')).toHaveTextContent('Copy')
  await button('Regenerate token').click()
  await expect
    .element(page.getByText('New token. Update the clients that were already connected.'))
    .toBeVisible()
  // Copied only after the renewal, so the Codex text must carry the second token while the two
  // texts copied earlier keep the first.
  for (const name of ['Codex (config.toml)', 'Stdio bridge (clients that cannot use HTTP)']) {
    await region(name).getByRole('button').click()
  }
  await button('Copy token').click()
  // In the order of the clicks. The stdio text holds no token, which is why a renewal leaves it
  // the same.
  expect(copied.mock.calls.map(([text]) => text)).toEqual([
    JSON.stringify(
      {
        mcpServers: {
          'plovin-sdlc': {
            url: 'http://127.0.0.1:47821/mcp',
            headers: { Authorization: 'Bearer first-token' },
          },
        },
      },
      null,
      2,
    ),
    'claude mcp add --transport http plovin-sdlc http://127.0.0.1:47821/mcp --header "Authorization: Bearer first-token"',
    '[mcp_servers.plovin-sdlc]\nurl = "http://127.0.0.1:47821/mcp"\nhttp_headers = { Authorization = "Bearer second-token" }',
    JSON.stringify({ mcpServers: { 'plovin-sdlc': running().stdio } }, null, 2),
    'second-token',
  ])
})

test('a port that is none is put back, and only another one is sent', async () => {
  await open(running(), { 'mcp-server:set': () => ok(running('first-token', 50_001)) })
  await expect.element(port()).toHaveValue('47821')
  // 0 and 65536 lie just outside the range of 1 to 65535, the next three aren't whole numbers or
  // are empty, and 47821 is valid but already saved.
  for (const typed of ['0', '65536', '80.5', 'x', '', '47821']) {
    await port().fill(typed)
    await userEvent.tab()
    await expect.element(port()).toHaveValue('47821')
  }
  expect(callsOf('mcp-server:set')).toEqual([])
  await port().fill('50001')
  // No tab follows: Enter alone has to take the focus away and thereby save.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Listening at http://127.0.0.1:50001/mcp')).toBeVisible()
  expect(callsOf('mcp-server:set')).toEqual([[{ port: 50_001 }]])
})

test('when it can’t listen, the page says why and shows what holds now', async () => {
  await open(running(), {
    'mcp-server:set': () =>
      refused('listen EADDRINUSE: address already in use 127.0.0.1:80', 'mcp_server_failed'),
  })
  // Set after the page has loaded as running, so the expectations below hold only if the page asks
  // for the state again after the refusal.
  answer({ 'mcp-server:get': () => ({ ...OFF, enabled: true, port: 80 }) })
  await port().fill('80')
  await userEvent.tab()
  await expect.element(page.getByRole('alert')).toHaveTextContent('address already in use 127.0.0.1:80')
  // Nothing listens now, so the field falls back from the listening port to the saved one, which
  // is 80.
  await expect.element(port()).toHaveValue('80')
  await expect.element(listen()).toBeChecked()
  await expect.element(page.getByLabelText('Bearer token')).not.toBeInTheDocument()
  await button('Dismiss').click()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  await expect.element(page.getByText('On, but not listening. Try another port.')).toBeVisible()
  // The listener is on already, so the advice to turn it on must not appear although there are no
  // configs.
  await expect.element(page.getByText('Turn the listener on')).not.toBeInTheDocument()
})

test('new calls appear while the page is open', async () => {
  await open()
  // The outcome and the time are neighbouring elements without a space between them, hence the
  // joined text.
  await expect.element(page.getByRole('list', { name: 'Recent activity' })).toHaveTextContent(/DeniedMar 5/)
  // Shares its time with the call it is copied from, so the two rows differ in their keys by the
  // index alone.
  const call: McpActivity = { ...CALLS[1]!, tool: 'get_run', outcome: 'error' }
  answer({ 'mcp-server:activity': () => [call, ...CALLS] })
  // Nothing is clicked after the answer changes, so the page has to fetch the new call by itself.
  await expect.element(page.getByText('get_run · codex-mcp-client')).toBeVisible()
})
