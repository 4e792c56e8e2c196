import { afterEach, beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { cleanup, render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { Project } from '../../../main/session/records'
import { BUILT_IN_STANDARD } from '../../projects/template-model'
import { expectAccessible } from '../../testing/accessibility'
import { answer, callsOf, resetBridge } from '../../testing/fake-bridge'
import { card, me, SIGNED_IN } from '../../testing/people'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { titleCase } from './first-project'

const ok = <T,>(data: T) => ({ ok: true, data }) as const
const fail = (message: string, code = 'internal_error') => ({ ok: false, error: { code, message } }) as const
const github = { connected: true, valid: true, login: 'ines', orgs: ['halden'] }
const cloneFolder = { path: '/home/ines/Code', display: '~/Code', freeBytes: null }
const repository = (name: string) => ({
  ...{ id: `id of ${name}`, name, url: `https://github.com/${name}`, defaultBranch: 'develop' },
  ...{ private: true, description: null, language: 'TypeScript', lastPushedAt: null },
})
const project = (name: string, branch = 'main') =>
  ({
    ...{ id: 'prj_new', name, facts: { repository: 'halden/new', branch } },
    stages: [{ number: 1, kind: 'premise' }],
  }) as Project

beforeEach(() => {
  localStorage.clear()
  resetBridge({
    'auth:bootstrap': () => SIGNED_IN,
    'workspace:resolve': () => ok({ status: 'ready', me: me() }),
    'pipeline:list-projects': () => ok([card('Tidewatch')]),
    'onboarding:get': () => ({
      ...{ step: 'project', steps: { template: 'done' }, templateId: null },
      ...{ startedAt: '2026-03-01T10:00:00.000Z', finishedAt: null },
    }),
    'onboarding:save': (_, state) => state as never,
    'onboarding:device': () => ({ model: 'Workbook 14', os: 'Debian 13' }),
    'repos:status': () =>
      ok({ github, defaults: { provider: 'github', owner: 'halden' }, cloneFolder }) as never,
    'repos:check-name': () => ok({ available: true, reason: null }),
    'templates:list': () => ok([BUILT_IN_STANDARD]),
    'mcp:list-repositories': () => ok(['Halden/Tidewatch', 'halden/field-ops.app'].map(repository)),
    'pipeline:repository-pipeline-file': () => ok({ status: 'none' }),
    'pipeline:create-project': ({ name }) => ok(project(name)),
    'pipeline:update-project': (_, { branch }) => ok(project('Field Ops App', branch)),
  })
})
afterEach(async () => {
  localStorage.clear()
  await router.navigate('/')
})

const button = (name: string | RegExp) => page.getByRole('button', { name })
const field = (name: string) => page.getByRole('textbox', { name })
const finish = button('Finish and open project')
/** The screen there is loaded when it is first opened. */
const expectPath = (path: string) =>
  expect.poll(() => router.state.location.pathname, { timeout: 20_000 }).toBe(path)

test.each([
  ['acme/field-ops_app.git', 'Field Ops App'],
  ['acme/next.js', 'Next Js'],
  ['Shop.GIT', 'Shop'],
])('%s is called %s', (name, title) => expect(titleCase(name)).toBe(title))

test('an imported repository begins its first stage on its own branch, which can take two tries', async () => {
  answer({ 'pipeline:update-project': () => fail('Not now.') })
  await render(<App />)
  await expect.element(button(/^Halden\/Tidewatch.*Already a project/)).toBeDisabled()
  await expect.element(finish).toBeDisabled()
  await button(/^halden\/field-ops\.app/).click()
  await expect.element(field('Project name')).toHaveValue('Field Ops App')
  await expect.element(page.getByText(/^Clones into ~\/Code\/field-ops\.app on this device/)).toBeVisible()
  await expect.element(page.getByText('From step 2')).toBeVisible()
  await expectAccessible()
  await finish.click()
  await expect.element(page.getByText(/couldn’t be set to develop: Not now\.$/)).toBeVisible()

  answer({ 'pipeline:update-project': (_, { branch }) => ok(project('Field Ops App', branch)) })
  await finish.click()
  await expectPath('/pipeline/stage/1')
  expect(router.state.location.state).toEqual({ autoStart: true })
  expect(callsOf('pipeline:create-project')).toMatchObject([
    [{ name: 'Field Ops App', premise: 'Field Ops App', templateId: 'standard', source: { mode: 'import' } }],
  ])
  expect(callsOf('onboarding:save').at(-1)).toMatchObject([
    'usr_ines',
    { steps: { project: 'done' }, finishedAt: expect.any(String) },
  ])
})

test('a project whose answer was lost is not made twice, nor is its repository', async () => {
  let isThere = false
  answer({
    'repos:create-repository': ({ owner, name }) =>
      ok({ fullName: `${owner}/${name}`, htmlUrl: '', defaultBranch: 'main' }) as never,
    'pipeline:create-project': () => {
      isThere = true
      return fail('The connection broke.')
    },
    'pipeline:list-projects': () => (isThere ? fail('Offline.') : ok([card('Tidewatch')])),
    'pipeline:get-project': id => (id === 'prj_menus' ? ok(project('Menus')) : fail('Which?')),
  })
  await render(<App />)
  await page.getByRole('radio', { name: 'Create a new project' }).click()
  await field('Project name').fill('Menus')
  await field('Premise').fill('Guests read the menu.')
  await expect.element(field('Repository')).toHaveValue('menus')
  await expectAccessible()
  // The application ends there. Its next start knows what was typed.
  await cleanup()
  await render(<App />)
  await expect.element(field('Premise')).toHaveValue('Guests read the menu.')
  await finish.click()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent(/^halden\/menus was created on GitHub, but the project wasn’t: The connection broke\./)

  answer({ 'pipeline:list-projects': () => ok([card('Tidewatch'), card('Menus')]) })
  await finish.click()
  await expectPath('/pipeline/stage/1')
  expect(callsOf('pipeline:create-project')).toHaveLength(1)
  expect(callsOf('repos:create-repository')).toHaveLength(1)
})

test('without GitHub there is a way to it, and a word for who has another Git server', async () => {
  answer({
    'repos:status': () =>
      ok({ github: { ...github, connected: false, valid: false }, defaults: {} }) as never,
  })
  await render(<App />)
  await expect
    .element(page.getByText(/^Connect GitHub so Plovin can list your repositories\. Any other Git address/))
    .toBeVisible()
  await expect.element(finish).toBeDisabled()
  await button('Set up repository').last().click()
  await expect.element(page.getByText('Step 1 of 4')).toBeVisible()
})

test('a reviewer finishes without a project', async () => {
  const rights = me()
  rights.permissions = { ...rights.permissions!, canApproveDocuments: false, canDeploy: false }
  answer({ 'workspace:resolve': () => ok({ status: 'ready', me: rights }) })
  await render(<App />)
  await expect.element(page.getByText(/^As a reviewer you review/)).toBeVisible()
  expect(button('Skip this step').elements()).toEqual([])
  await button('Finish setup').click()
  await expectPath('/projects')
})
