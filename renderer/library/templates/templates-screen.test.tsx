/*
 * Drives the whole application in a browser at the templates screen and checks both what a person
 * sees and what ends up stored. A fresh shelf of example templates answers in place of the main
 * process, and `open` hands its answers to the fake bridge before the first render. The tests find
 * things by accessible role and name, then compare with the shelf through `storedAs` or with the
 * recorded calls. A change by someone else is a `shelf.put`, which the screen learns of when
 * `connection` goes offline and back, when it is drawn anew, or when it tries to save or publish.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { PipelineTemplate } from '../../../main/session/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { HALDEN, me } from '../../for-tests/people'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { openTemplate } from '../../projects/navigation'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { BRAND, exampleShelf, LANDING, LOOP, STANDARD } from './for-tests'

/**
 * Read when a test runs, so one that needs other templates can put a new shelf here before it
 * calls `open`.
 */
let shelf: ReturnType<typeof exampleShelf>
beforeEach(() => {
  shelf = exampleShelf()
})
// What a test leaves in localStorage would otherwise be there when the next one draws the screen.
afterEach(() => localStorage.clear())

/**
 * These locators look nothing up until they are used, so they can be made before anything is
 * drawn.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * Exact, since “Name” would otherwise match “Stage name” too while a stage is open.
 */
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
const title = page.getByRole('heading', { level: 1 })
const list = page.getByRole('list', { name: 'Templates' })
const entry = (name: string | RegExp) => list.getByRole('button', { name })
/**
 * The two digits and the dot, as in “07 · Testing”, keep out other groups such as “Tools”.
 */
const stages = page.getByRole('group', { name: /^\d\d · / })
/**
 * Reads the page as it is at this moment and doesn't wait, so after a change it belongs inside
 * `expect.poll`.
 */
const stageNames = () => stages.elements().map(stage => stage.getAttribute('aria-label'))
const alertdialog = page.getByRole('alertdialog')

/**
 * One tool that works, one that can still be picked although its token is expiring, and one that
 * can't be picked.
 */
const TOOLS = ok([
  { toolId: 'claude_code', status: 'connected' },
  { toolId: 'semgrep', status: 'token_expiring' },
  { toolId: 'sonarqube', status: 'unreachable' },
] as never)

/**
 * Sets the path and the answers first, because they must be there when the application is drawn.
 * `more` comes last and so replaces an answer of the shelf with the same name.
 */
async function open(more: Parameters<typeof openProjectScreen>[1] = {}) {
  await openProjectScreen('/templates', { ...shelf.answers, 'integrations:list': () => TOOLS, ...more })
  return render(<App />)
}
/**
 * Waits for the banner to come or go, so that one state has been taken in before the next is
 * pushed. Going offline and back is how the tests make the list load anew.
 */
async function connection(online: boolean) {
  push('connectivity:changed', { online, since: 0, nextCheckAt: null, checking: false })
  const banner = expect.element(page.getByText('No internet connection.'))
  await (online ? banner.not : banner).toBeInTheDocument()
}
/**
 * Looks at the shelf and not at the screen. For an unknown id it gives undefined in spite of the
 * cast.
 */
const storedAs = (id: string) => shelf.all().find(template => template.id === id) as PipelineTemplate

describe('a screen that leads here for one template', () => {
  // Navigates before the render, so the wish for a template is there before the list is, and the
  // screen has to keep it until then.
  const openFor = async (templateId: string) => {
    await openProjectScreen('/', { ...shelf.answers, 'integrations:list': () => TOOLS })
    await router.navigate('/templates', { state: openTemplate(templateId) })
    return render(<App />)
  }

  test('gets that one, and not the standard', async () => {
    await openFor(LOOP.id)
    await expect.element(title).toHaveTextContent('Product loop')
    expect(router.state.location.state).toBeNull()
  })

  test('changes to another one are not lost by it', async () => {
    const screen = await open()
    await field('Description').fill('Mine')
    // Takes the screen away with its changes unsaved. The next render must bring them back and
    // then treat the wanted template like a click in the list: by asking first.
    await screen.unmount()
    await router.navigate('/templates', { state: openTemplate(LOOP.id) })
    await render(<App />)
    await expect.element(alertdialog).toHaveTextContent('Your changes to “Standard MVP” aren’t saved.')
    await button('Discard changes').click()
    await expect.element(title).toHaveTextContent('Product loop')
  })
})

describe('two people edit the same template', () => {
  const CONFLICT = /^Someone saved this template after you opened it\./

  test('neither overwrites the other, however new the list is', async () => {
    await open()
    await field('Description').fill('Mine')
    // The shelf now holds version 4, while the editor still works from version 3.
    shelf.put(STANDARD.id, { description: 'Theirs' })
    await connection(false)
    await connection(true)
    await expect.element(page.getByText(CONFLICT)).toBeVisible()
    await expect.element(field('Description')).toHaveValue('Mine')

    await button('Save changes').click()
    // The save still names version 3, from which the changes were made, and so the shelf refuses
    // it. Had the screen taken over version 4 from the new list, “Mine” would have replaced
    // “Theirs” unnoticed.
    await expect.poll(() => callsOf('templates:update').at(-1)?.slice(0, 2)).toEqual([STANDARD.id, 3])
    expect(storedAs(STANDARD.id).description).toBe('Theirs')
    await button('Reload').click()
    await expect.element(field('Description')).toHaveValue('Theirs')
    await expect.element(page.getByText(CONFLICT)).not.toBeInTheDocument()
    await field('Description').fill('Both')
    await button('Save changes').click()
    await expect.element(page.getByText(/^Saved\. New projects get these stages/)).toBeVisible()
    // Version 3 was opened, the other person's save made 4, and this one, made from 4 after the
    // reload, makes 5.
    expect(storedAs(STANDARD.id)).toMatchObject({ description: 'Both', version: 5 })
  })

  test('what has no changes becomes the newer version by itself', async () => {
    await open()
    await expect.element(title).toHaveTextContent('Standard MVP')
    // Nothing has been typed, so there is nothing to lose, and the reload that warns in the test
    // above simply swaps the template.
    shelf.put(STANDARD.id, { name: 'Standard II' })
    await connection(false)
    await connection(true)
    await expect.element(title).toHaveTextContent('Standard II')
    expect(page.getByText(CONFLICT).elements()).toEqual([])
  })

  test('and nobody is taken for somebody else, when only the answer was lost', async () => {
    await open()
    // Kept aside, since the answer below first does the real saving and then reports a lost
    // connection.
    const { 'templates:update': update } = shelf.answers
    answer({
      'templates:update': (...args) => {
        update!(...args)
        return refused('Couldn’t reach the Pipeline API.', 'network_error')
      },
    })
    await field('Description').fill('Mine')
    await button('Save changes').click()
    await expect.element(page.getByText('Couldn’t reach the Pipeline API.')).toBeVisible()
    await connection(false)
    // The list now brings a newer version that this very window has made. It must count as the
    // save having worked, not as a conflict.
    await connection(true)
    await expect.element(page.getByText(/^Saved\. New projects get these stages/)).toBeVisible()
    await expect.element(button('Save changes')).toBeDisabled()
    await expect.element(field('Description')).toHaveValue('Mine')
  })

  test('only the version on show is published', async () => {
    await open()
    await entry(/^Client brand first/).click()
    await expect.element(title).toHaveTextContent(BRAND.name)
    // If publishing went by the id alone, this text would go out without ever having been on show.
    shelf.put(BRAND.id, { description: 'Not ready at all' })
    await button('Publish').click()
    await expect.element(page.getByText(CONFLICT)).toBeVisible()
    expect(storedAs(BRAND.id).status).toBe('draft')
  })
})

describe('changes that aren’t saved', () => {
  test('are asked about before another template or screen takes their place', async () => {
    await open()
    await field('Name').fill('Ours')
    await entry(/^Landing page/).click()
    await expect.element(alertdialog).toHaveTextContent('Your changes to “Ours” aren’t saved.')
    // The harmless answer has the focus, so a hasty Enter loses nothing. Escape means the same.
    await expect.element(button('Keep editing')).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.element(title).toHaveTextContent('Ours')

    await page.getByRole('link', { name: 'Projects' }).click()
    await expect.element(alertdialog).toHaveTextContent('Leaving discards them.')
    await button('Keep editing').click()
    expect(router.state.location.pathname).toBe('/templates')

    await entry(/^Landing page/).click()
    await button('Discard changes').click()
    await expect.element(title).toHaveTextContent(LANDING.name)
    await expect.element(entry(/^Standard MVP/)).not.toHaveTextContent('Unsaved')
    // Nothing is left to lose.
    await page.getByRole('link', { name: 'Projects' }).click()
    await expect.poll(() => router.state.location.pathname).toBe('/projects')
  })

  test('outlive a reload, with the version that they were made from', async () => {
    const { unmount } = await open()
    await entry(/^Landing page/).click()
    await field('Name').fill('Landing, but better')
    await unmount()
    // Makes a new version without other changes while the screen is away. The kept changes still
    // carry the version they were made from, and that is how the conflict is noticed after the
    // render.
    shelf.put(LANDING.id, {})
    await render(<App />)
    await expect.element(title).toHaveTextContent('Landing, but better')
    await expect.element(button('Reload')).toBeVisible()
    await button('Reload').click()
    await expect.element(title).toHaveTextContent(LANDING.name)
  })

  test('go on when they were typed while the template was being saved', async () => {
    await open()
    // Replaced once the save has arrived at the fake bridge. Until then calling it does nothing,
    // so `finish` has to come after the click on the button.
    let finish = () => {}
    const { 'templates:update': update } = shelf.answers
    answer({
      'templates:update': async (...args) => {
        await new Promise<void>(resolve => {
          finish = resolve
        })
        return update!(...args)
      },
    })
    await field('Description').fill('First')
    await button('Save changes').click()
    // Typed while the first save is held open. Its answer must not put “First” back into the
    // field.
    await field('Description').fill('First and second')
    finish()
    await expect.element(page.getByText(/^Saved\./)).toBeVisible()
    await expect.element(field('Description')).toHaveValue('First and second')
    answer({ 'templates:update': update })
    // This gets through only if it is made from the version that the first save produced: the
    // shelf refuses an older one.
    await button('Save changes').click()
    await expect.poll(() => storedAs(STANDARD.id).description).toBe('First and second')
  })
})

test('a new template is saved as a draft, published, and then can be the default', async () => {
  await open()
  await button('Start from scratch').click()
  await expect.element(entry(/^Untitled template/)).toHaveTextContent(/Draft.*Not saved/)
  await expect.element(button('Preview as project')).toBeDisabled()
  await expect.element(button('Export YAML')).toBeDisabled()
  await button('Add stage').click()
  await page.getByRole('menuitem', { name: /^Testing/ }).click()
  // An empty name is caught in the window, so no call to create the template may follow.
  await field('Stage name').fill('')
  await button('Save template').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Stage 01 needs a name.')
  expect(callsOf('templates:create')).toEqual([])
  await field('Stage name').fill('Trial')
  await expect.element(page.getByRole('switch', { name: 'Default for new projects' })).toBeDisabled()
  await button('Save template').click()
  await expect.element(page.getByText(/^Saved as a draft/)).toBeVisible()
  // The stage that was being edited stays open.
  await expect.element(field('Stage name')).toHaveValue('Trial')

  // What is published is what is on show: the changes are saved first.
  await field('Name').fill('Trials only')
  // The service counts stages from 0, the screen from 1 and with two digits: `stages.0` has to
  // come out as “Stage 01”.
  const issues = [{ field: 'stages.0.tools.1', issue: 'There is no tool “gone”.' }]
  answer({
    'templates:update': () => ({
      ok: false,
      error: { code: 'validation_failed', message: '', data: { issues } },
    }),
  })
  await button('Save changes').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Stage 01: There is no tool “gone”.')
  // Publishing saves the new name first. When that save is refused it must stop there, or
  // something other than what is on show would be published.
  answer({ 'templates:update': () => refused('The service is full.', 'internal_error') })
  await button('Publish').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('The service is full.')
  expect(callsOf('templates:publish')).toEqual([])
  answer(shelf.answers)
  await button('Publish').click()
  await expect
    .element(page.getByText('Trials only is published and can be picked for new projects.'))
    .toBeVisible()
  // The shelf begins with four templates, so the new one is `tpl_5`. Creating it gave version 1,
  // and the save before publishing gave 2. The refused saves in between don't count.
  expect(callsOf('templates:publish')).toEqual([['tpl_5', 2]])

  await page.getByRole('switch', { name: 'Default for new projects' }).click()
  await button('Save changes').click()
  // The name and the mark are neighbouring elements, so their texts run together without a space.
  // The new default also moves to the top of the list.
  await expect.element(list.getByRole('listitem').first()).toHaveTextContent(/^Trials onlyDefault/)
  await expect.element(entry(/^Standard MVP/)).not.toHaveTextContent('Default')
})

test('stages are moved with the pointer and from their menus, and copied from other templates', async () => {
  await open()
  await entry(/^Landing page/).click()
  await expect.poll(stageNames).toHaveLength(6)
  const line = (name: string) => page.getByText(name, { exact: true })
  await line('Features').dropTo(line('design.pen'))
  await expect
    .poll(() => stageNames().slice(0, 4))
    .toEqual(['01 · Premise / Need', '02 · Visual identity', '03 · Screen flow', '04 · Features'])
  await button('More for 04 · Features').click()
  await page.getByRole('menuitem', { name: 'Move up' }).click()
  await expect.poll(() => stageNames()[2]).toBe('03 · Features')
  await button('More for 01 · Premise / Need').click()
  await expect.element(page.getByRole('menuitem', { name: 'Move up' })).toBeDisabled()
  await page.getByRole('menuitem', { name: 'Duplicate stage' }).click()
  await expect.element(field('Stage name')).toHaveValue('Premise / Need copy')
  // The open stage is the copy just made, so this leaves six stages again.
  await button('Remove stage').click()
  await button('Copy a stage from another pipeline').click()
  // The menu shows the number a stage has in its own pipeline. Here 10 becomes 07, since the stage
  // goes behind the six that are there.
  await page
    .getByRole('menuitem', { name: /^10 · Deploy to production/ })
    .first()
    .click()
  await expect.poll(() => stageNames().at(-1)).toBe('07 · Deploy to production')
})

test('a stage tells what it will do, and takes only tools that work', async () => {
  await open()
  await button('Edit 07 · Testing').click()
  const tools = page.getByRole('group', { name: 'Tools' })
  await tools.getByRole('button', { name: 'Remove Semgrep' }).click()
  await tools.getByRole('button', { name: 'Remove SonarQube' }).click()
  await button('Add tool').click()
  await expect.element(page.getByRole('menuitem', { name: /^SonarQube/ })).toBeDisabled()
  await page.getByRole('menuitem', { name: /^Semgrep/ }).click()
  await page.getByRole('combobox', { name: 'What it does' }).selectOptions('Lint, typecheck and UI tests')
  await expect.element(page.getByText('Semgrep isn’t run in quick mode.')).toBeVisible()
  await expect.element(stages.nth(6)).toHaveTextContent('Build-result.md · quick checks')
  await page.getByRole('radio', { name: 'Require approval' }).click()
  await button('Save changes').click()
  // Semgrep comes last because it was added again after the others. It is saved with the stage
  // even though quick mode passes over it.
  await expect
    .poll(() => storedAs(STANDARD.id).stages[6])
    .toMatchObject({
      tools: ['lint_typecheck', 'playwright', 'semgrep'],
      mode: 'quick',
      gate: 'approval',
    })
  await expectAccessible()
})

test('a loop that becomes a line and a loop again is the same loop', async () => {
  await open()
  await entry(/^Product loop/).click()
  await page.getByRole('radio', { name: 'Once' }).click()
  await expect.element(button('Save changes')).toBeEnabled()
  await expect.poll(stageNames).toHaveLength(10)
  await page.getByRole('radio', { name: 'In a loop' }).click()
  // The button is off again only if the draft equals what is stored, so the loop's own settings
  // must have survived the time as a line.
  await expect.element(button('Save changes')).toBeDisabled()
  await button('Preview as project').click()
  const dialog = page.getByRole('dialog')
  await expect.element(dialog).toHaveTextContent(/loops back to 02 after stage 10 ships/)
  await expect.element(dialog).toHaveTextContent(/Semgrep \(token expiring\), SonarQube \(unreachable\)/)
  await dialog.getByRole('button', { name: 'Premise / Need' }).last().click()
  await expect
    .element(dialog)
    .toHaveTextContent('Runs in the first iteration only: later iterations keep the approved SPEC.md.')
})

describe('a file becomes a new template', () => {
  // The input is hidden behind the import button, so the file is given to it directly.
  const pick = (name: string, text: string) =>
    userEvent.upload(page.getByLabelText('Template file'), new File([text], name))
  // Spaces and small letters must not hide that “Standard MVP” has this name already. Of the two
  // tools, the workspace knows one and not the other.
  const json = (more = {}) =>
    JSON.stringify({
      name: ' standard mvp ',
      stages: [{ kind: 'premise', tools: ['vask', 'magic'] }],
      ...more,
    })

  test('with a name of its own, and what was left out is told', async () => {
    await open()
    await pick('ours.json', json())
    await expect
      .element(page.getByText(/^Imported ours\.json/))
      .toHaveTextContent(
        'Imported ours.json as “standard mvp (imported)” (the name was taken). Left out tools this workspace doesn’t have: magic.',
      )
    // The service reads YAML, and its answer is fixed here, so what the file below contains
    // doesn't matter.
    answer({
      'templates:importYaml': () =>
        ok({
          input: { ...LANDING, name: 'From YAML', loop: null },
          warnings: [{ field: 'spec.color', issue: 'is unknown', line: 3 }],
        }),
    })
    await pick('theirs.yaml', 'a: 1')
    // The first import is still unsaved, so the second has to ask before it takes its place.
    await button('Discard changes').click()
    await expect.element(title).toHaveTextContent('From YAML')
    await expect
      .element(page.getByText(/^Imported theirs/))
      .toHaveTextContent('Imported theirs.yaml. Check before saving: spec.color (line 3): is unknown.')
  })

  // 256 × 1024 is 262,144 bytes, so the first file is one byte too large. The second is valid
  // JSON, but not a template.
  test.each([
    ['huge.yaml', 'x'.repeat(256 * 1024 + 1), 'The file is larger than 256 KB.'],
    ['odd.json', '[]', 'Expected a template with a "stages" list.'],
    ['empty.yml', '', 'The file is empty.'],
  ])('but not %s', async (name, text, why) => {
    // Without templates there is no editor, and the refusal has to show all the same.
    shelf = exampleShelf([])
    await open({ 'templates:importYaml': () => refused('The file is empty.', 'validation_failed') })
    await expect.element(page.getByText('No templates yet.')).toBeVisible()
    await pick(name, text)
    await expect.element(page.getByRole('alert')).toHaveTextContent(`Couldn’t import ${name}: ${why}`)
    // Size and JSON are checked in the window, so only the empty YAML file gets as far as the
    // service.
    expect(callsOf('templates:importYaml')).toHaveLength(name === 'empty.yml' ? 1 : 0)
  })
})

test('a reviewer sees everything and changes nothing', async () => {
  const { permissions, ...reviewer } = me({ ...HALDEN, role: 'reviewer' })
  const allowed = { ...permissions, canManageTemplates: false }
  await open({
    'workspace:resolve': () => ok({ status: 'ready', me: { ...reviewer, permissions: allowed } }),
  })
  await button('Show 07 · Testing').click()
  for (const name of ['Stage name', 'Artifact', 'Name', 'Description']) {
    await expect.element(field(name)).toBeDisabled()
  }
  // `elements` doesn't wait, so this comes after the fields have been seen. The names below are
  // compared with the whole text of a button, not with a part of it.
  const shown = page
    .getByRole('button')
    .elements()
    .map(({ textContent }) => textContent)
  for (const act of [
    'New template',
    'Start from scratch',
    'Save changes',
    'Duplicate',
    'Add stage',
    'Remove stage',
  ]) {
    expect(shown).not.toContain(act)
  }
  await expect.element(button('Export YAML')).toBeEnabled()
  await entry(/^Product loop/).click()
  await expect.element(page.getByText('In a loop', { exact: true })).toBeVisible()
  await expectAccessible()
})

test('a service without templates shows the built-in one, which can’t be saved', async () => {
  await open({ 'templates:list': () => refused('Not yet.', 'templates_unsupported') })
  await expect.element(entry(/^Standard MVP/)).toHaveTextContent('Built in')
  await field('Name').fill('Mine')
  await expect.element(button('Save changes')).toBeDisabled()
  // The name was changed, yet nobody asks: the change couldn't be saved anyway.
  await page.getByRole('link', { name: 'Projects' }).click()
  await expect.poll(() => router.state.location.pathname).toBe('/projects')
})

test('what is edited stays in sight in a long list', async () => {
  const others = Array.from({ length: 40 }, (_, at) => ({
    ...LANDING,
    id: `tpl_${at}`,
    name: `Landing ${at}`,
  }))
  // With 41 templates the end of the list is out of sight unless the screen scrolls there.
  shelf = exampleShelf([STANDARD, ...others])
  await open()
  await button('Start from scratch').click()
  await expect.element(entry(/^Untitled template/)).toBeInViewport()
  await button('Save template').click()
  await expect.element(page.getByText(/^Saved as a draft/)).toBeVisible()
  await expect.element(list.getByRole('listitem').last()).toHaveTextContent(/^Untitled template/)
  await expect.element(entry(/^Untitled template/)).toBeInViewport()
})

test('the list finds templates by their words', async () => {
  await open()
  const search = page.getByRole('searchbox', { name: 'Search templates' })
  await search.fill(' SAME day ')
  await expect.poll(() => list.getByRole('button').elements().length).toBe(1)
  await search.fill('nothing of this')
  await expect.element(page.getByText('No template matches “nothing of this”.')).toBeVisible()
  // Nothing but spaces counts as no search and brings back the four templates.
  await search.fill('  ')
  await expect.poll(() => list.getByRole('button').elements().length).toBe(4)
  // Five phases but ten stages: the entry has to count the stages.
  expect(LOOP.loop?.phases).toHaveLength(5)
  await expect.element(entry(/^Product loop/)).toHaveTextContent('10 stages · 4 gates · Used by 1 project')
})
