/*
 * Drives the setup panel of Nginx Proxy Manager in a browser page, with a fake bridge answering
 * the calls the interface makes. Each test opens the drawer with a status built by managerOf, acts
 * as a user would, and checks what the panel shows. The first two also compare the recorded calls
 * with what was typed. An answer has to be set before the click that triggers its call, because
 * the panel moves on with whatever status comes back.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ProxyManager } from '../../../../common/connections'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf } from '../../../for-tests/fake-bridge'
import { ok } from '../../../for-tests/project-screen'
import { serviceOf } from '../../for-tests'
import { drawerOf, openTool } from '../for-tests'

const TOOL = 'nginx_proxy_manager'

const MANAGER: ProxyManager = {
  url: 'https://proxy.example.com',
  email: 'plovin@example.com',
  access: {
    version: '2.13.5',
    user: 'Plovin',
    admin: false,
    proxyHosts: 'manage',
    certificates: 'manage',
    seesOnlyOwn: false,
    missing: [],
  },
  loginError: null,
  program: null,
}

/**
 * Works out authorized from the access, so a test can't set the two against each other: null
 * access or one missing permission gives false. The overrides replace whole top-level fields, so a
 * changed access has to be a complete object.
 */
const managerOf = (more: Partial<ProxyManager> = {}) => {
  const { access } = { ...MANAGER, ...more }
  const authorized = access !== null && !access.missing.length
  const proxyManager = { ...MANAGER, ...more }
  return ok(serviceOf({ toolId: TOOL, kind: 'login', authorized, server: null, tools: [], proxyManager }))
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => drawerOf(TOOL).getByLabelText(name)

test('what was typed stays when the login is refused', async () => {
  await openTool(TOOL, {
    status: managerOf({ url: null, email: null, access: null }),
    refusal: 'Nginx Proxy Manager rejected the email or password.',
  })
  await expect.element(field('Address')).toHaveFocus()
  await expectAccessible()
  // The spaces around the address are there to be trimmed: the call expected below holds it
  // without them.
  await field('Address').fill(' https://proxy.example.com ')
  await field('Email').fill('plovin@example.com')
  await expect.element(button('Save and check')).toBeDisabled()
  // Two spaces are enough to enable saving and are sent as they are, since a password, unlike the
  // address, must not be trimmed.
  await field('Password').fill('  ')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(/rejected the email or password/)).toBeVisible()
  await expect.element(field('Password')).toHaveValue('  ')
  await expect.element(field('Password')).toHaveFocus()
  const input = { url: MANAGER.url, email: MANAGER.email, password: '  ' }
  expect(callsOf('integrations:mcp-configure')).toEqual([[TOOL, input]])
})

test('the saved password serves the same user at the same address, and the workspace hears of a change', async () => {
  await openTool(TOOL, { status: managerOf(), known: {} })
  await button('Change the instance or login').click()
  const save = button('Save and check')
  // Without the scheme and with a slash at the end, this still counts as the saved address, so
  // saving needs no password. Another email does need one, as the saved password belongs to the
  // saved user.
  await field('Address').fill('proxy.example.com/')
  await expect.element(save).toBeEnabled()
  await field('Email').fill('other@example.com')
  await expect.element(save).toBeDisabled()
  await field('Email').fill(MANAGER.email!)
  answer({ 'integrations:mcp-configure': () => managerOf() })
  await save.click()
  await expect.element(button('Change the instance or login')).toBeVisible()
  // The address goes out as typed, and no password goes with it.
  expect(callsOf('integrations:mcp-configure')).toEqual([
    [TOOL, { url: 'proxy.example.com/', email: MANAGER.email }],
  ])
  await expect.poll(() => callsOf('integrations:test-connection')).toEqual([[TOOL]])
})

test('a user without the permissions can’t be connected until they have them', async () => {
  // Spreads the full access, because managerOf doesn't merge nested fields. Two missing names make
  // authorized false.
  const access = { ...MANAGER.access!, missing: ['Proxy Hosts', 'SSL Certificates'] }
  await openTool(TOOL, { status: managerOf({ access }) })
  await expect.element(page.getByText(/^Can’t manage Proxy Hosts or SSL Certificates, which/)).toBeVisible()
  await expect.element(button('Connect Nginx Proxy Manager')).not.toBeInTheDocument()
  answer({ 'integrations:mcp-status': () => managerOf() })
  await button('Check again').last().click()
  await expect.element(button('Connect Nginx Proxy Manager')).toBeVisible()
})
