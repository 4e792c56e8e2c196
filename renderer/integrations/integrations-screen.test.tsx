import { describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../ui/kit/tokens.css'
import type { GitHubStatus } from '../../main/git/github'
import type { ToolStatus } from '../../main/integrations/tool-adapter'
import { expectAccessible } from '../testing/accessibility'
import { answer, callsOf, push } from '../testing/fake-bridge'
import { ok, openProjectScreen, refused } from '../testing/project-screen'
import { App } from '../ui/app/app'
import { router } from '../ui/app/router'
import { mergeIntegrations } from './catalog'
import { IntegrationDrawer } from './drawer/integration-drawer'
import { programOf, recordOf, SIGNED_OUT, serviceOf } from './testing'

const button = (name: string | RegExp) => page.getByRole('button', { name })
const row = (tool: string) => page.elementLocator(document.querySelector(`[data-tool="${tool}"]`)!)
const drawer = (name: string) => page.getByRole('region', { name, exact: true })

/** An answer that the test gives later. */
function pending<T>() {
  let resolve!: (answer: T) => void
  const promise = new Promise<T>(answered => {
    resolve = answered
  })
  return { promise, resolve }
}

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
    expect(router.state.location.search).toBe('')
    await expectAccessible()
    await userEvent.keyboard('{Tab}{Enter}')
    await expect.element(row('vask').getByRole('button', { name: /^VASK/ })).toHaveFocus()
    await expect.element(drawer('VASK')).not.toBeInTheDocument()
  })

  test('chooses a tool once for each click, and filters', async () => {
    await open('/integrations?tool=nope')
    const claude = row('claude_code').getByRole('button', { name: /^Claude Code/ })
    await claude.click()
    await expect.element(drawer('Claude Code')).toBeVisible()
    await claude.click()
    await expect.element(drawer('Claude Code')).not.toBeInTheDocument()
    await page.getByRole('radio', { name: 'Needs attention 0' }).click()
    await expect.element(page.getByText('Nothing needs attention.')).toBeVisible()
  })

  test('tests what is connected, one after the other', async () => {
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
})

describe('a program', () => {
  const missing = programOf({ state: 'not_installed', binary: null, auth: SIGNED_OUT })

  test('is installed with the chosen method; what is canceled is no failure', async () => {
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
    await expect.element(button('Install Claude Code')).toBeEnabled()
    expect(callsOf('integrations:install')).toEqual([['claude_code', 'npm']])
    await expect.element(page.getByText('Installation canceled.')).not.toBeInTheDocument()

    answer({ 'integrations:install': () => refused('npm not found.') })
    await button('Install Claude Code').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('npm not found.')
  })

  test('that is signed out here is tested once, so that the workspace knows', async () => {
    const signedOut = programOf({ auth: SIGNED_OUT })
    await open('/integrations?tool=claude_code', {
      'integrations:local-status': () => ok(signedOut),
      'integrations:test-connection': () => tested(false, signedOut),
    })
    await expect.element(page.getByText('Not signed in.')).toBeVisible()
    await button('Check again').click()
    await expect.element(button('Sign in with Claude')).toBeEnabled()
    expect(callsOf('integrations:test-connection')).toHaveLength(1)
  })

  test('is disconnected after a question; a refusal keeps it open', async () => {
    await open('/integrations?tool=claude_code', {
      'integrations:disconnect': () => refused('Only admins can do that.'),
    })
    await button('Disconnect').click()
    const dialog = page.getByRole('alertdialog')
    await expect.element(dialog).toHaveTextContent('The CLI stays installed and signed in on this computer.')
    await dialog.getByRole('button', { name: 'Disconnect' }).click()
    await expect.element(dialog.getByText('Only admins can do that.')).toBeVisible()
    answer({ 'integrations:disconnect': () => ok(null), 'integrations:list': () => ok([]) })
    await dialog.getByRole('button', { name: 'Disconnect' }).click()
    await expect.element(button('Connect Claude Code')).toBeVisible()
  })
})

describe('a service', () => {
  test('is authorized in the browser, then connected', async () => {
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
    await expect.element(button('Show all 5')).toBeVisible()
    answer({ 'integrations:list': () => ok([recordOf('linear', { connectionType: 'mcp' })]) })
    await button('Connect Linear').click()
    await expect.element(page.getByText('Connected to the pipeline')).toBeVisible()
    await expectAccessible()
  })

  test('GitHub tells who is signed in, and what they reach', async () => {
    const github = { connected: true, valid: true, login: 'ines', name: null, orgs: [], repoCount: 1 }
    await openProjectScreen('/', {
      'integrations:list-checks': () => ok([]),
      'integrations:mcp-status': () =>
        ok(
          serviceOf({ toolId: 'github', kind: 'repo', tools: [], github: github as unknown as GitHubStatus }),
        ),
      'integrations:test-connection': () => tested(true),
    })
    const changed = vi.fn()
    const known = mergeIntegrations([]).find(({ toolId }) => toolId === 'github')!
    await render(<IntegrationDrawer row={{ ...known, setup: 'mcp' }} onClose={vi.fn()} onChanged={changed} />)
    await expect.element(page.getByText('Signed in as @ines')).toBeVisible()
    await expect.element(page.getByText('1 repository · no organizations visible')).toBeVisible()
    // The workspace didn’t know of the connection yet.
    await expect.poll(() => changed.mock.calls.length).toBe(1)
  })
})
