/*
 * Drives the welcome's project step in a browser, with scripted answers in place of the main
 * process. Each screen test opens the step through open, whose default answers it can replace by
 * channel; answer swaps them later in a running test, and callsOf tells which calls were made. The
 * tests follow an import whose branch fails at first, a creation that goes on after the
 * application has closed, a missing GitHub connection and a person who can't start projects.
 * Stored data and the router's address outlive a test, so both are reset after each one.
 */
import { afterEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { cleanup, render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { Project } from '../../../main/session/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf } from '../../for-tests/fake-bridge'
import { card, me } from '../../for-tests/people'
import { ok, refused } from '../../for-tests/project-screen'
import { BUILT_IN_STANDARD } from '../../projects/template-model'
import { githubOf, reposOf, SERVER, SIGNED_OUT } from '../../settings/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { openWelcome } from '../for-tests'
import { titleCase } from './first-project'

/**
 * The default branch is develop, while the project made below begins on main. That difference
 * gives an import a branch to move to, and so a second call that can fail. The push date is
 * counted back from now, so that it reads "3 d ago" on whatever day the test runs.
 */
const repository = (name: string) => ({
  id: `id of ${name}`,
  name,
  url: `https://github.com/${name}`,
  defaultBranch: 'develop',
  private: true,
  description: null,
  language: 'TypeScript',
  lastPushedAt: new Date(Date.now() - 3 * 86_400_000).toISOString(),
})
/**
 * Holds just the fields listed here and is cast to Project; code that reads another field gets
 * undefined.
 */
const project = (name: string, branch = 'main') =>
  ({
    id: 'prj_new',
    name,
    facts: { repository: 'halden/new', branch },
    stages: [{ number: 1, kind: 'premise' }],
  }) as Project

const github = githubOf({ login: 'ines', orgs: ['halden'] })
/**
 * The test's own answers are spread last, so they replace a default of the same channel and leave
 * the others.
 */
const open = (answers: Parameters<typeof openWelcome>[1] = {}) =>
  openWelcome('project', {
    'pipeline:list-projects': () => ok([card('Tidewatch')]),
    'repos:status': () => ok(reposOf({ github })),
    'repos:check-name': () => ok({ available: true, reason: null }),
    'templates:list': () => ok([BUILT_IN_STANDARD]),
    'mcp:list-repositories': () => ok(['Halden/Tidewatch', 'halden/field-ops.app'].map(repository)),
    'pipeline:repository-pipeline-file': () => ok({ status: 'none' }),
    'pipeline:create-project': ({ name }) => ok(project(name)),
    'pipeline:update-project': (_, { branch }) => ok(project('Field Ops App', branch)),
    ...answers,
  })
afterEach(async () => {
  localStorage.clear()
  await router.navigate('/')
})

const button = (name: string | RegExp) => page.getByRole('button', { name })
const field = (name: string) => page.getByRole('textbox', { name })
/**
 * A locator looks for its element anew at each use, so it can be made here before anything is
 * rendered, and still works after the application has been rendered again.
 */
const finish = button('Finish and open project')
/** Waits for the address: the code of the screen there is loaded when it is first opened. */
const expectPath = (path: string) => expect.poll(() => router.state.location.pathname).toBe(path)

// The suffix has to go before dots become hyphens: "Shop.GIT" is cut to "Shop", whereas "Shop-GIT"
// would no longer match the pattern. This case also shows that upper case and a missing owner are
// fine.
test.each([
  ['acme/field-ops_app.git', 'Field Ops App'],
  ['acme/next.js', 'Next Js'],
  ['Shop.GIT', 'Shop'],
])('%s is called %s', (name, title) => expect(titleCase(name)).toBe(title))

test('an imported repository begins its first stage on its own branch, which can take two tries', async () => {
  // Creating the project succeeds and only the change of its branch is refused, which leaves a
  // project that lacks nothing but its branch.
  await open({ 'pipeline:update-project': () => refused('Not now.') })
  await expect.element(button(/^Halden\/Tidewatch.*Already a project/)).toBeDisabled()
  await expect.element(finish).toBeDisabled()
  await button(/^halden\/field-ops\.app.*TypeScript · updated 3 d ago$/).click()
  await expect.element(field('Project name')).toHaveValue('Field Ops App')
  await expect.element(page.getByText(/^Clones into ~\/Plovin\/field-ops\.app on this device/)).toBeVisible()
  await expect.element(page.getByText('Workspace default')).toBeVisible()
  await expectAccessible()
  await finish.click()
  await expect.element(page.getByText(/couldn’t be set to develop: Not now\.$/)).toBeVisible()

  // The second press takes the project kept from the first and repeats the branch step alone. The
  // list expected below has one entry, and toMatchObject also compares the length of arrays, so a
  // second creation would fail the test.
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
  let isProjectMade = false
  await open({
    'repos:create-repository': ({ owner, name }) =>
      ok({ fullName: `${owner}/${name}`, htmlUrl: '', defaultBranch: 'main' }) as never,
    'pipeline:create-project': () => {
      // Set before the refusal: the project counts as made although the answer says otherwise.
      // From here on listing projects is refused as well, so the step can't find out that it
      // exists.
      isProjectMade = true
      return refused('The connection broke.')
    },
    'pipeline:list-projects': () => (isProjectMade ? refused('Offline.') : ok([card('Tidewatch')])),
    'pipeline:get-project': id => (id === 'prj_menus' ? ok(project('Menus')) : refused('Which?')),
  })
  await page.getByRole('radio', { name: 'Create a new project' }).click()
  await field('Project name').fill('Menus')
  await field('Premise').fill('Guests read the menu.')
  await expect.element(field('Repository')).toHaveValue('menus')
  await expectAccessible()
  // The application ends there. Its next start knows what was typed.
  await cleanup()
  // A fresh render has lost all component state. What was typed, and what the earlier try did, can
  // only come from what was stored.
  await render(<App />)
  await expect.element(field('Premise')).toHaveValue('Guests read the menu.')
  await finish.click()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent(/^ines\/menus was created on GitHub, but the project wasn’t: The connection broke\./)

  // The list now shows the project, with the owner written "Ines" instead of "ines", so the match
  // must ignore case. The name check reports the repository as taken, which must not block the try
  // that goes on with it.
  answer({
    'pipeline:list-projects': () => ok([card('Tidewatch'), card('Menus', [], { repository: 'Ines/menus' })]),
    'repos:check-name': () => ok({ available: false, reason: 'It exists.' }),
  })
  // The window ends once more, and goes on with what there is by now.
  await cleanup()
  await render(<App />)
  await finish.click()
  await expectPath('/pipeline/stage/1')
  // One call each over both presses: the second found the project by its repository and created
  // nothing.
  expect(callsOf('pipeline:create-project')).toHaveLength(1)
  expect(callsOf('repos:create-repository')).toHaveLength(1)
})

test('without GitHub there is a way to it, and a word for who has another Git server', async () => {
  // A working server over SSH doesn't stand in for GitHub here: the finish button depends on
  // GitHub alone.
  await open({ 'repos:status': () => ok(reposOf({ github: SIGNED_OUT, ssh: SERVER })) })
  await expect
    .element(page.getByText(/^Connect GitHub so Plovin can list your repositories\. Any other Git address/))
    .toBeVisible()
  await expect.element(finish).toBeDisabled()
  await button('Set up repository').last().click()
  await expect.element(page.getByText('Step 1 of 4')).toBeVisible()
})

test('a reviewer finishes without a project', async () => {
  const reviewer = me()
  reviewer.permissions = { ...reviewer.permissions!, canApproveDocuments: false, canDeploy: false }
  await open({ 'workspace:resolve': () => ok({ status: 'ready', me: reviewer }) })
  await expect.element(page.getByText(/^As a reviewer you review/)).toBeVisible()
  // elements() answers at once without waiting. It therefore comes after the awaited text; on a
  // page still loading, the empty list would prove nothing.
  expect(button('Skip this step').elements()).toEqual([])
  await button('Finish setup').click()
  await expectPath('/projects')
})
