/*
 * Runs the whole application in a browser, with a fake bridge answering in place of the main
 * process. Before each test the bridge is given answers for a healthy, signed-in workspace; a test
 * then replaces single answers, acts through the page like a user, and looks at the page, the
 * router's location and the calls the bridge has noted. Changing an answer alone shows nothing on
 * the screen: something has to make the application ask again, such as a press, a pushed event or
 * a timer. The tests follow the list, the creation of a project and the import of a repository.
 */
import { MemoryRouter } from 'react-router'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { cleanup, render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { Project } from '../../../main/session/records'
import type { Stage01View } from '../../../main/stages/definition/premise/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push, resetBridge } from '../../for-tests/fake-bridge'
import { card, me, SIGNED_IN } from '../../for-tests/people'
import { recordOf } from '../../integrations/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { onProjectCreated } from '../celebration/announcements'
import { NEW_PROJECT } from '../navigation'
import { NewProjectDialog } from '../new-project/new-project-dialog'
import { BUILT_IN_STANDARD } from '../template-model'

const ok = <T,>(data: T) => ({ ok: true, data }) as const
/**
 * The code matters to some tests: `network_error` stands for an answer that was lost, so the work
 * may have been done, while the default is a plain refusal.
 */
const fail = (message: string, code = 'conflict') => ({ ok: false, error: { code, message } }) as const
/**
 * A text matches any button whose name contains it. Where several are on the page, a test has to
 * take the first or last, or wait until one is left.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name })
const heading = (name: string) => page.getByRole('heading', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name })
/** The screen there is loaded when it is first opened. */
const expectPath = (path: string) => expect.poll(() => router.state.location.pathname).toBe(path)
const github = { connected: true, valid: true, login: 'ines', orgs: ['halden'] }
/**
 * The id is made from the name, so that a test can foretell what the import has to send.
 */
const repository = (name: string) => ({
  id: `id of ${name}`,
  name,
  url: `https://github.com/${name}`,
  defaultBranch: 'main',
  private: true,
  description: null,
  language: 'TypeScript',
  lastPushedAt: null,
})

/**
 * Holds just the fields these tests need, hence the cast. Its one stage is the premise, which
 * makes `/pipeline/stage/1` the address of a project that begins its work. The branch is "main"
 * unless the answer to an update says otherwise.
 */
const project = (name: string, branch = 'main') =>
  ({
    id: 'prj_new',
    name,
    facts: { repository: 'halden/new', branch },
    stages: [{ number: 1, kind: 'premise' }],
  }) as Project

// Storage and the router outlive a rendered application. Without clearing both, a test would begin
// with what an earlier one typed, or on the screen where it ended.
beforeEach(async () => {
  localStorage.clear()
  await router.navigate('/')
  resetBridge({
    'auth:bootstrap': () => SIGNED_IN,
    'workspace:resolve': () => ok({ status: 'ready', me: me() }),
    'pipeline:list-projects': () => ok([card('Tidewatch'), card('Clinic Intake')]),
    'pipeline:integrations-summary': () => ok({ connected: 14, mostUrgent: null }) as never,
    'repos:status': () => ok({ github, defaults: { provider: 'github', owner: 'halden' } }) as never,
    'repos:check-name': () => ok({ available: true, reason: null }),
    'templates:list': () => ok([BUILT_IN_STANDARD]),
    'mcp:list-providers': () => ok([{ id: 'github', label: 'GitHub', supported: true, status: 'connected' }]),
    'mcp:list-repositories': () => ok(['halden/field-ops_app', 'halden/tidewatch'].map(repository)),
    'mcp:list-branches': () => ok(['develop', 'main', 'release']),
    'pipeline:repository-pipeline-file': () => ok({ status: 'none' }),
  })
})

describe('the list', () => {
  test('is searched, and opens a project on its pipeline', async () => {
    await render(<App />)
    await expect.element(heading('Tidewatch')).toBeVisible()
    await expectAccessible()
    await page.getByRole('searchbox').fill('nothing')
    await expect.element(page.getByText('contains “nothing”')).toBeVisible()
    await button('Clear search').click()
    await page.getByRole('searchbox').fill('CLINIC')
    // Waiting here is needed: the list filters with a deferred query, and until Tidewatch is gone
    // there are two buttons named "Open".
    await expect.element(heading('Tidewatch')).not.toBeInTheDocument()
    await button('Open').click()
    await expectPath('/pipeline')
    await expect.element(button('Project Clinic Intake')).toBeVisible()
  })

  test('opens a project wherever its row is pressed', async () => {
    await render(<App />)
    // The heading has no handler of its own. The press bubbles up to the row, which opens the
    // pipeline as its button would.
    await heading('Clinic Intake').click()
    await expectPath('/pipeline')
    await expect.element(button('Project Clinic Intake')).toBeVisible()
  })

  test('asks for an approval no longer than until it is given: the services may be away since', async () => {
    const waiting = card('Tidewatch', ['needs_review'], { state: 'waiting_approval' })
    answer({ 'pipeline:list-projects': () => ok([waiting]) })
    await render(<App />)
    await expect.element(button('Review stage 01')).toBeVisible()
    // From here on the list would be answered differently, but the screen doesn't know yet. The
    // event pushed below is what has to make it ask again.
    answer({ 'pipeline:list-projects': () => ok([card('Tidewatch', ['done', 'not_started'])]) })
    const stage = { kind: 'premise', status: 'done' }
    push('pipeline:stage01-event', { projectId: waiting.id, stage } as Stage01View)
    // Sooner than the list is looked at anyway.
    await expect.element(button('Review stage 01'), { timeout: 10_000 }).not.toBeInTheDocument()
  })

  test.each([1440, 1120])('counts a row out of sight as high as it is, %i wide', async width => {
    await page.viewport(width, 900)
    // Registered right after the change, so that the window gets its usual size back even when the
    // test fails.
    onTestFinished(() => page.viewport(1440, 900))
    const described = (at: number) => ({ description: at % 2 ? 'A guest book' : null })
    // Every second project has a description, so rows both with and without that extra line are
    // measured.
    const many = Array.from({ length: 60 }, (_, at) => card(`Project ${at + 1}`, [], described(at)))
    answer({ 'pipeline:list-projects': () => ok(many) })
    await render(<App />)
    const list = page.getByRole('list', { name: 'Projects' })
    // The list draws 30 rows first and the others later. Measuring before all 60 are there would
    // leave out the very rows this is about.
    await expect.poll(() => list.query()?.childElementCount).toBe(many.length)
    const rows = [...list.element().children] as HTMLElement[]
    // Has to be read before the next line makes every row lay out its contents. Until then, a row
    // out of sight has the height that is reserved for it; afterwards it has its real one. A
    // difference of one pixel is allowed for rounding.
    const counted = rows.map(row => row.offsetHeight)
    for (const row of rows) row.style.contentVisibility = 'visible'
    const off = rows.map((row, at) => Math.abs(row.offsetHeight - counted[at]!))
    expect(Math.max(...off)).toBeLessThanOrEqual(1)
  })

  test('deletes a project once it is confirmed, from the keyboard alone', async () => {
    const left = [card('Tidewatch'), card('Clinic Intake')]
    // Each answer is a fresh copy of `left`, so taking a project out of it shows up when the list
    // is loaded the next time, and not in cards already handed over.
    answer({
      'pipeline:list-projects': () => ok([...left]),
      'pipeline:delete-project': () => fail('Stage 02 is running.'),
    })
    await render(<App />)
    await button('More actions for Tidewatch').click()
    // The menu has "Open pipeline" first, so one step down leads to the entry for deleting.
    await userEvent.keyboard('{ArrowDown}{Enter}')
    // The dialog starts on the harmless button: pressing Enter once too often deletes nothing.
    await expect.element(button('Cancel')).toHaveFocus()
    await expectAccessible()
    await button('Delete project').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('Stage 02 is running.')
    answer({
      'pipeline:delete-project': () => {
        // Tidewatch stands first, so this removes it. Its row can vanish only if the list is asked
        // for again after the success.
        left.shift()
        return ok(null)
      },
    })
    await button('Delete project').click()
    await expect.element(heading('Tidewatch')).not.toBeInTheDocument()
    await expect.element(heading('Clinic Intake')).toBeVisible()
  })

  test('says when there is nothing, and when it can’t say', async () => {
    answer({ 'pipeline:list-projects': () => fail('The Pipeline API is resting.') })
    await render(<App />)
    await expect.element(page.getByText('The Pipeline API is resting.')).toBeVisible()
    answer({ 'pipeline:list-projects': () => ok([]) })
    await button('Try again').click()
    await expect.element(heading('No projects yet')).toBeVisible()
    // Going offline has to disable both ways to a new project and say why, even though the list
    // itself was loaded before.
    push('connectivity:changed', { online: false, since: 0, nextCheckAt: null, checking: false })
    for (const name of ['New project', 'Import repository']) {
      await expect.element(button(name).first()).toBeDisabled()
      await expect.element(button(name).first()).toHaveAttribute('title', 'Needs an internet connection')
    }
    push('connectivity:changed', { online: true, since: 0, nextCheckAt: null, checking: false })
  })

  test.each([
    ['builders are asked for the project', true],
    ['reviewers stay on the list', false],
  ])('asked for a new project from elsewhere, %s', async (_, canRun) => {
    const rights = me()
    if (!canRun) {
      // Without the rights to approve documents and to deploy, the user is a mere reviewer.
      rights.permissions = { ...rights.permissions!, canApproveDocuments: false, canDeploy: false }
    }
    answer({ 'workspace:resolve': () => ok({ status: 'ready', me: rights }) })
    await render(<App />)
    await expect.element(heading('Tidewatch')).toBeVisible()
    await router.navigate('/projects', { state: NEW_PROJECT })
    // The request is taken out of the location once it has been dealt with. Waiting for that
    // matters to the reviewers' case: no dialog is there at first either, so counting at once
    // would pass without proving anything.
    await expect.poll(() => router.state.location.state).toBeNull()
    await expect.poll(() => page.getByRole('dialog').elements()).toHaveLength(canRun ? 1 : 0)
  })
})

describe('a new project', () => {
  // Waits for the focus because some tests type right away, without choosing a field first.
  const open = async () => {
    await render(<App />)
    await button('New project').click()
    await expect.element(field('Project name')).toHaveFocus()
  }

  test('gets a repository, is announced, and begins its first stage', async () => {
    const announced = vi.fn()
    const stop = onProjectCreated(announced)
    // The repository answers with "trunk" as its default branch while the created project says
    // "main", so a further call has to correct the project's branch.
    answer({
      'repos:create-repository': ({ owner, name }) =>
        ok({
          fullName: `${owner}/${name}`,
          htmlUrl: `https://github.com/${owner}/${name}`,
          defaultBranch: 'trunk',
        }) as never,
      'pipeline:create-project': ({ name }) => ok(project(name)),
      'pipeline:update-project': (_, { branch }) => ok(project('Menus', branch)),
    })
    await open()
    await userEvent.keyboard('Café Menu!')
    // The repository's name follows the project's: small letters, a hyphen for the blank, and
    // neither the "é" nor the "!" kept.
    await expect.element(field('Repository')).toHaveValue('caf-menu')
    // A name typed here is tidied in the same way, "table menu" to "table-menu", and from then on
    // no longer follows the project's name, as the next step shows.
    await field('Repository').fill('table menu')
    await field('Project name').fill('Menus')
    await expect.element(field('Repository')).toHaveValue('table-menu')
    await expect.element(button('Create project')).toBeDisabled()
    await field('Premise').fill(' Guests read the menu.\nAt the table. ')
    await expect.element(page.getByRole('img', { name: 'Available' })).toBeVisible()
    await expectAccessible()
    // Just the last check counts, since names on the way to this one may have been checked too.
    expect(callsOf('repos:check-name').at(-1)).toEqual(['halden', 'table-menu'])
    await button('Create project').click()

    await expectPath('/pipeline/stage/1')
    // This state is what makes the first stage begin by itself after the screen has opened.
    expect(router.state.location.state).toEqual({ autoStart: true })
    await expect.element(button('Project Menus')).toBeVisible()
    expect(announced).toHaveBeenCalledExactlyOnceWith({ name: 'Menus' })
    stop()
    expect(callsOf('pipeline:update-project')).toEqual([['prj_new', { branch: 'trunk' }]])
    // The repository is described by the first line of the premise, without the blanks around it.
    // The project below gets the whole premise, trimmed, and no description.
    expect(callsOf('repos:create-repository')).toEqual([
      [{ owner: 'halden', name: 'table-menu', private: true, description: 'Guests read the menu.' }],
    ])
    expect(callsOf('pipeline:create-project')).toEqual([
      [
        {
          name: 'Menus',
          premise: 'Guests read the menu.\nAt the table.',
          description: null,
          templateId: 'standard',
          source: {
            mode: 'create',
            repositoryName: 'halden/table-menu',
            repositoryUrl: 'https://github.com/halden/table-menu',
          },
        },
      ],
    ])
  })

  test('says which of its two steps failed, and keeps what was typed', async () => {
    // This code means that the service knows no templates, which doesn't stop the creation: the
    // call is then made with `template` instead of `templateId`, as checked further down.
    answer({
      'templates:list': () => fail('Not yet.', 'templates_unsupported'),
      'repos:create-repository': () => fail('GitHub says no.'),
    })
    await open()
    await field('Project name').fill('Menus')
    // Entering the empty field and leaving it again brings up the hint about the missing premise.
    await field('Premise').click()
    await field('Project name').click()
    await expect.element(page.getByText(/^Write the premise/)).toBeVisible()
    await field('Premise').fill('Guests read the menu.')
    await button('Create project').click()
    // The first step's error belongs to the field for the repository, while the second step's is
    // an alert for the whole dialog.
    await expect.element(field('Repository')).toHaveAccessibleDescription('GitHub says no.')
    answer({
      'repos:create-repository': () => ok({ fullName: 'halden/menus', htmlUrl: '' }) as never,
      'pipeline:create-project': () => fail('Too many projects.'),
    })
    await button('Create project').click()
    await expect
      .element(page.getByRole('alert'))
      .toHaveTextContent(
        /^halden\/menus was created on GitHub, but the project wasn’t: .*Import the repository/,
      )
    await expect.element(field('Premise')).toHaveValue('Guests read the menu.')
    // One call, although the button was pressed twice: the first attempt ended at the repository
    // and never got to the project.
    expect(callsOf('pipeline:create-project')).toMatchObject([[{ template: 'standard' }]])

    // The application ends there. Its next start knows what was typed.
    await cleanup()
    await open()
    await expect.element(field('Project name')).toHaveValue('Menus')
    await expect.element(field('Premise')).toHaveValue('Guests read the menu.')
  })

  test('waits until it is known which pipeline the workspace wants', async () => {
    // Unlike `templates_unsupported`, this failure leaves open which template is the right one, so
    // creating stays disabled until a retry has brought the list.
    answer({ 'templates:list': () => fail('The templates are away.') })
    await open()
    await field('Project name').fill('Menus')
    await field('Premise').fill('Guests read the menu.')
    await expect.element(page.getByText('The templates are away.')).toBeVisible()
    await expect.element(button('Create project')).toBeDisabled()
    answer({ 'templates:list': () => ok([BUILT_IN_STANDARD]) })
    await button('Retry').click()
    await expect.element(button('Create project')).toBeEnabled()
  })

  test('is gone on with when it is there already, and only the answer was lost', async () => {
    answer({
      'repos:create-repository': () => ok({ fullName: 'halden/menus', htmlUrl: '' }) as never,
      'pipeline:create-project': () => fail('No answer came.', 'network_error'),
      'pipeline:update-project': () => ok(project('Menus')),
    })
    const created = vi.fn()
    // The dialog is rendered alone here, so that the test itself decides when the new repository
    // appears among those in use.
    const dialog = (existing: string[]) => (
      <MemoryRouter>
        <NewProjectDialog existingRepos={existing} onClose={() => {}} onCreated={created} />
      </MemoryRouter>
    )
    const { rerender } = await render(dialog([]))
    await field('Project name').fill('Menus')
    await field('Premise').fill('Guests read the menu.')
    await button('Create project').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent(/The project may be there already/)
    // A repository in use is normally refused. Here it is the one from the lost attempt, so the
    // same input may be sent again, but a changed premise may not: it would no longer be the same
    // project.
    await rerender(dialog(['halden/menus']))
    await field('Premise').fill('Something else.')
    await expect.element(button('Create project')).toBeDisabled()
    await field('Premise').fill('Guests read the menu.')
    answer({ 'pipeline:create-project': ({ name }) => ok(project(name)) })
    await button('Create project').click()
    await expect.poll(() => created.mock.calls).toMatchObject([[{ name: 'Menus' }]])
  })

  test('is found when only its answer was lost', async () => {
    let isThere = false
    answer({
      'repos:create-repository': () => ok({ fullName: 'halden/menus', htmlUrl: '' }) as never,
      'pipeline:create-project': () => {
        // The project is there from now on although the caller sees a failure: the work was done
        // and just the answer got lost.
        isThere = true
        return fail('No answer came.', 'network_error')
      },
      'pipeline:list-projects': () =>
        ok(isThere ? [card('Menus', [], { repository: 'halden/menus' })] : [card('Tidewatch')]),
      'pipeline:get-project': () => ok(project('Menus')),
      'pipeline:update-project': () => ok(project('Menus')),
    })
    await open()
    await field('Project name').fill('Menus')
    await field('Premise').fill('Guests read the menu.')
    await button('Create project').click()
    await expectPath('/pipeline/stage/1')
    // The project was found in the list by its repository, and wasn't created a second time.
    expect(callsOf('pipeline:create-project')).toHaveLength(1)
  })

  test('whose repository was deleted since an earlier try gets it again', async () => {
    // Tells whether the repository exists. The first attempt creates it and fails at the project;
    // then it is set back, as if somebody had deleted the repository in between.
    let onGitHub = false
    answer({
      'repos:create-repository': () => {
        onGitHub = true
        return ok({ fullName: 'halden/menus', htmlUrl: '' }) as never
      },
      'pipeline:create-project': ({ name }) => (onGitHub ? fail('Too many projects.') : ok(project(name))),
    })
    await open()
    await field('Project name').fill('Menus')
    await field('Premise').fill('Guests read the menu.')
    await button('Create project').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent(/Too many projects/)
    onGitHub = false
    // Now a project can be created only after the repository has been made anew. Relying on the
    // earlier attempt's repository would end in the refusal.
    answer({
      'pipeline:create-project': ({ name }) => (onGitHub ? ok(project(name)) : fail('It has no repository.')),
    })
    await button('Create project').click()
    await expectPath('/pipeline/stage/1')
  })

  test('that an earlier try has made otherwise is named as it is', async () => {
    answer({
      'repos:create-repository': () => ok({ fullName: 'halden/menus', htmlUrl: '' }) as never,
      'pipeline:create-project': () => {
        // The list fails from the same moment, so the dialog can't find out whether the project
        // was created and has to say that it may be there.
        answer({ 'pipeline:list-projects': () => fail('Offline.', 'network_error') })
        return fail('No answer came.', 'network_error')
      },
    })
    await open()
    await field('Project name').fill('Menus')
    await field('Premise').fill('Guests read the menu.')
    await button('Create project').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent(/may be there already/)
    answer({
      'pipeline:list-projects': () => ok([card('Menus', [], { repository: 'halden/menus' })]),
      'pipeline:get-project': () => ok(project('Menus')),
    })
    // The project that is found was made with the earlier premise. Opening it silently would hide
    // that the new text isn't in it, so the dialog names the earlier try and creates nothing more.
    await field('Premise').fill('Guests read the menu at home.')
    await button('Create project').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent(/^An earlier try/)
    expect(callsOf('pipeline:create-project')).toHaveLength(1)
  })

  test('can’t take a repository that is taken', async () => {
    await open()
    // Becomes the repository "halden/tidewatch", which belongs to a project of the list.
    await userEvent.keyboard('Tidewatch')
    await expect.element(page.getByText(/^A project already uses this repository/)).toBeVisible()
    answer({ 'repos:check-name': () => ok({ available: false, reason: 'Taken on GitHub.' }) })
    await field('Repository').fill('other')
    await expect.element(page.getByText('Taken on GitHub.')).toBeVisible()
    await field('Premise').fill('Storm warnings.')
    await expect.element(button('Create project')).toBeDisabled()

    // Just the intervals are faked. Timeouts stay real, so that whatever waits by them goes on.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
    answer({ 'repos:check-name': () => fail('Couldn’t reach GitHub.') })
    await field('Repository').fill('another')
    await expect.element(page.getByText('Couldn’t reach GitHub.')).toBeVisible()
    answer({ 'repos:check-name': () => ok({ available: true, reason: null }) })
    // A check that failed is repeated by itself: the name isn't typed again, yet five seconds
    // later the button can be used.
    vi.advanceTimersByTime(5000)
    await expect.element(button('Create project')).toBeEnabled()
  })

  test('leads to the settings while GitHub lets nobody in', async () => {
    // The account is connected but no longer valid, which has to count as not being connected.
    answer({
      'repos:status': () => ok({ github: { ...github, valid: false }, defaults: {} }) as never,
    })
    await render(<App />)
    await button('New project').click()
    await expect
      .element(page.getByText('GitHub needs to be connected again so Plovin can create the repository.'))
      .toBeVisible()
    await button('Open Repository providers').click()
    await expectPath('/settings/repositories')
  })

  test('without an agent it says which stages wait for one, and leads to it', async () => {
    const records = Object.entries({
      claude_code: { installed: false },
      opencode: { installed: false },
      vask: { worksIn: [] },
    })
    // Spreading `here` last lets each tool add its own lack to the common status: two aren't
    // installed, and the third works in none of the agents.
    const notHere = records.map(([toolId, here]) => ({
      ...recordOf(toolId, { status: 'disconnected' }),
      here: { status: 'disconnected' as const, ...here },
    }))
    answer({ 'integrations:list': () => ok(notHere) })
    await open()
    const notice = page.getByRole('status').filter({ hasText: 'Stage 01 can’t begin here yet' })
    await expect
      .element(notice)
      .toHaveTextContent(/missing: Claude Code for stages 01, 02,.* VASK for stage 01/)
    await button('Set up Claude Code').click()
    await expectPath('/integrations')
  })
})

describe('an import', () => {
  const open = async () => {
    await render(<App />)
    await button('Import repository').click()
  }

  test('takes the repository’s branch, name and pipeline', async () => {
    // The content is passed on to the creation unchanged, so any text would do for this test.
    const content = 'apiVersion: plovin/v1'
    answer({
      'pipeline:repository-pipeline-file': () =>
        ok({ status: 'valid', content, name: 'Ours', kind: 'linear', stageCount: 3, warnings: [] }),
      'pipeline:create-project': ({ name }) => ok(project(name)),
      'pipeline:update-project': (_, { branch }) => ok(project('Field Ops App', branch)),
    })
    await open()
    await button(/field-ops_app/).click()
    // Hyphen and underscore become blanks, and each word gets a capital.
    await expect.element(field('Project name')).toHaveValue('Field Ops App')
    const branch = page.getByRole('combobox', { name: 'Branch' })
    await branch.fill('mian')
    await expect.element(page.getByText('No branch “mian” in halden/field-ops_app.')).toBeVisible()
    // The list behind the dialog has a button of the same name, so the dialog's is the last one.
    await expect.element(button('Import repository').last()).toBeDisabled()
    // Of the three branches just "release" contains "re", so Enter takes that one.
    await branch.fill('re')
    await userEvent.keyboard('{Enter}')
    await expect.element(branch).toHaveValue('release')
    // The first Escape is the list's, and the dialog stays.
    await userEvent.keyboard('{ArrowDown}{Escape}')
    await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
    await expect.element(page.getByRole('radio', { name: /^From the repository/ })).toBeChecked()
    await expectAccessible()
    await button('Import repository').last().click()

    // An import leads to the pipeline unless the user chooses to begin at the first stage, as the
    // next test does.
    await expectPath('/pipeline')
    expect(callsOf('pipeline:create-project')).toEqual([
      [
        {
          name: 'Field Ops App',
          premise: 'Field Ops App',
          templateId: 'standard',
          pipelineFile: { content },
          source: {
            mode: 'import',
            repositoryId: 'id of halden/field-ops_app',
            repositoryName: 'halden/field-ops_app',
            repositoryUrl: 'https://github.com/halden/field-ops_app',
          },
        },
      ],
    ])
    expect(callsOf('pipeline:update-project')).toEqual([['prj_new', { branch: 'release' }]])
    // The pipeline file was read again from the chosen branch; the one on the default branch may
    // differ.
    expect(callsOf('pipeline:repository-pipeline-file').at(-1)).toEqual(['halden/field-ops_app', 'release'])
  })

  test('from any address begins where it is told to, whatever became of its branch', async () => {
    answer({
      'pipeline:create-project': ({ name }) => ok(project(name)),
      'pipeline:update-project': () => fail('No such branch.'),
    })
    await open()
    await page.getByRole('radio', { name: 'Git URL' }).click()
    await field('Repository URL').fill('git@code.example')
    await expect.element(page.getByText(/^Use an HTTPS or SSH Git URL/)).toBeVisible()
    await field('Repository URL').fill('git@code.example:acme/shop.git')
    await expect.element(field('Project name')).toHaveValue('Shop')
    // What was typed isn't lost by that.
    await userEvent.keyboard('{Escape}')
    await button('Keep editing').click()
    await page.getByRole('combobox', { name: 'Branch' }).fill('trunk')
    await page.getByRole('radio', { name: 'Start at Stage 01' }).click()
    await button('Import repository').last().click()
    // The project exists by now, so the failed branch is reported without taking the import back.
    await expect
      .element(page.getByRole('alert'))
      .toHaveTextContent('Shop was imported, but its branch couldn’t be set to trunk: No such branch.')
    // Closing the message goes on into the imported project, at the stage that was chosen before.
    await userEvent.keyboard('{Escape}')
    await expectPath('/pipeline/stage/1')
    expect(callsOf('pipeline:create-project')).toMatchObject([
      [
        {
          source: {
            mode: 'existing',
            repositoryName: 'acme/shop',
            repositoryUrl: 'ssh://git@code.example/acme/shop.git',
          },
        },
      ],
    ])
  })

  test('asks for the OAuth app that GitHub is connected through', async () => {
    const app = { clientId: null, fixed: false, registerUrl: 'https://github.example/new' }
    // The last step of connecting never gets an answer, so the code for the user stays on the
    // page.
    answer({
      'mcp:list-providers': () =>
        ok([{ id: 'github', label: 'GitHub', supported: true, status: 'not_connected' }]),
      'repos:github-app': () => ok(app),
      'repos:set-github-client-id': clientId => ok({ ...app, clientId }),
      'mcp:start-connect': () =>
        ok({ userCode: 'ABCD-1234', verificationUri: 'https://github.com/login/device', expiresInSec: 900 }),
      'mcp:finish-connect': () => new Promise(() => {}),
    })
    await open()
    await field('Client ID').fill('Ov23liAbCdEfGhIjKlMn')
    await button('Save and connect').click()
    await expect.element(page.getByText('ABCD-1234')).toBeVisible()
  })

  test('connects the provider first, until the user turns away', async () => {
    let connected = false
    // Does nothing until a connection is waiting; then it is replaced by the function that ends
    // that wait. Canceling uses it too, so an abandoned attempt gets its failure instead of
    // hanging.
    let finish = (_: unknown) => {}
    answer({
      'mcp:list-providers': () =>
        ok([
          {
            id: 'github',
            label: 'GitHub',
            supported: true,
            status: connected ? 'connected' : 'not_connected',
          },
          { id: 'gitlab', label: 'GitLab', supported: false, status: 'not_connected' },
        ]),
      'mcp:start-connect': () =>
        ok({ userCode: 'ABCD-1234', verificationUri: 'https://github.com/login/device', expiresInSec: 900 }),
      'mcp:finish-connect': () =>
        new Promise(resolve => {
          finish = resolve as typeof finish
        }),
      'mcp:cancel-connect': () => finish(fail('Canceled.')),
    })
    await open()
    await button('Authorize GitHub').click()
    await expect.element(page.getByText('ABCD-1234')).toBeVisible()
    // Turning to another provider gives up the attempt under way, which the bridge has to be told.
    await page.getByRole('radio', { name: 'GitLab' }).click()
    await expect.element(page.getByText('Support for GitLab is coming soon.')).toBeVisible()
    expect(callsOf('mcp:cancel-connect')).toEqual([['github']])
    await page.getByRole('radio', { name: 'GitHub' }).click()
    await button('Authorize GitHub').click()
    await expect.element(page.getByText('ABCD-1234')).toBeVisible()
    // Has to be set before the wait ends, so that providers asked for afterwards already show
    // GitHub as connected.
    connected = true
    finish(ok({ id: 'github', label: 'GitHub', supported: true, status: 'connected' }))
    await expect.element(button(/field-ops_app/)).toBeVisible()
    // Still the one call from turning away: a connection that succeeds isn't canceled.
    expect(callsOf('mcp:cancel-connect')).toHaveLength(1)
  })
})
