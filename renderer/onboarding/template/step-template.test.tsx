/*
 * Plays the welcome's template step in a browser page against a fake bridge whose answers share
 * one list, `stored`. The tests open the step, mostly choose with clicks, go on, and compare the
 * recorded calls with what the page showed. The list is set anew before each test; create, publish
 * and update replace it as a service would, version check included. Swapping an answer or the list
 * halfway plays a refusal or a colleague's change.
 */
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import '../../ui/kit/tokens.css'
import type { PipelineTemplate, TemplateInput } from '../../../main/session/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf } from '../../for-tests/fake-bridge'
import { card } from '../../for-tests/people'
import { ok, refused } from '../../for-tests/project-screen'
import { BUILT_IN_STANDARD } from '../../projects/template-model'
import { openWelcome } from '../for-tests'

const STANDARD = { ...BUILT_IN_STANDARD, id: 'tpl_standard', version: 3 }
/** One of the workspace's own, with two stages. */
const shortTemplate = (more: Partial<PipelineTemplate> = {}): PipelineTemplate => ({
  ...STANDARD,
  id: 'tpl_short',
  name: 'Short way',
  description: '',
  version: 5,
  builtIn: false,
  builtInKey: null,
  isDefault: false,
  stages: STANDARD.stages.slice(0, 2),
  ...more,
})

/** The workspace's templates. Saving changes them, and listing answers them. */
let stored: PipelineTemplate[]
/**
 * Moves the changed template to the end of `stored`. Its version stays unless `changes` brings
 * one: publishing keeps it, while updating passes `version + 1`.
 */
const change = (id: string, changes: Partial<PipelineTemplate>) => {
  const saved = { ...stored.find(template => template.id === id)!, ...changes }
  stored = [...stored.filter(template => template.id !== id), saved]
  return ok(saved)
}

beforeEach(() => {
  stored = [shortTemplate(), STANDARD]
})

/**
 * These answers read `stored` when they are called, so a test can change the list after opening.
 * An update needs the stored version: 5 for `tpl_short` makes it 6, and another try with 5 is
 * refused. `answers` comes last and replaces single channels.
 */
const open = (answers: Parameters<typeof openWelcome>[1] = {}) =>
  openWelcome('template', {
    'pipeline:list-projects': () => ok([card('Tidewatch')]),
    'templates:list': () => ok(stored),
    'templates:create': input => {
      // The request's fields win over the short template's, but id, version and status come after
      // them. With three stored, the new one is the draft `tpl_3`.
      const made = {
        ...shortTemplate(),
        ...input,
        id: `tpl_${stored.length}`,
        version: 1,
        status: 'draft' as const,
      }
      stored = [...stored, made]
      return ok(made)
    },
    'templates:publish': id => change(id, { status: 'published' }),
    'templates:update': (id, version, input) =>
      stored.find(template => template.id === id)?.version === version
        ? change(id, { ...input, version: version + 1 })
        : refused('It was saved by someone else meanwhile.', 'precondition_failed'),
    ...answers,
  })

const button = (name: string | RegExp) => page.getByRole('button', { name })
const option = (name: RegExp) => page.getByRole('radio', { name })
const toggle = (name: RegExp) => page.getByRole('switch', { name })
const lastSavedState = () => callsOf('onboarding:save').at(-1)?.[1]
const goOn = async () => {
  // The wait that follows matters: step 3 shows only after the choice was handed on, so the calls
  // can be compared then.
  await button('Continue').click()
  await expect.element(page.getByText('Step 3 of 4')).toBeVisible()
}

test('the recommended template is there to be taken as it is', async () => {
  await open()
  await expect.element(option(/^Standard MVP · 10 stages Recommended/)).toBeChecked()
  await expect.element(page.getByText('10 stages · 12 tools')).toBeVisible()
  await expect.element(toggle(/^Use as the default/)).toBeDisabled()
  await expectAccessible()
  await goOn()
  expect(lastSavedState()).toMatchObject({ templateId: 'tpl_standard', steps: { template: 'done' } })
  // Its gates are untouched and it is the default already, so there is nothing to update.
  expect(callsOf('templates:update')).toEqual([])
})

test.each([
  ['stays as it is while others work here', [card('Tidewatch')], []],
  ['becomes the one that is chosen before there is a project', [], ['tpl_short']],
])('the workspace’s default %s', async (_, projects, changedIds) => {
  // Without projects the default switch starts on, and the short template needs an update to
  // become the default. With one project it starts off and nothing is sent.
  await open({ 'pipeline:list-projects': () => ok(projects) })
  await option(/^Short way/).click()
  await expect
    .element(toggle(/^Use as the default/))
    .toHaveAttribute('aria-checked', `${changedIds.length > 0}`)
  await goOn()
  expect(callsOf('templates:update').map(([id]) => id)).toEqual(changedIds)
})

test('whoever goes on without a template has skipped the step', async () => {
  await open({ 'templates:list': () => refused('It took too long.') })
  await expect.element(page.getByText('Couldn’t load the templates: It took too long.')).toBeVisible()
  await goOn()
  expect(lastSavedState()).toMatchObject({ templateId: null, steps: { template: 'skipped' } })
})

test('picked stages keep their order, and a second try goes on with the first one’s draft', async () => {
  // A draft isn't offered as a card, yet its name counts as taken despite case and spaces: the new
  // template becomes “Custom 2”.
  stored = [...stored, shortTemplate({ id: 'tpl_c', name: ' custom ', status: 'draft' })]
  await open({ 'templates:publish': () => refused('Not now.') })
  await option(/^Custom/).click()
  await expect.element(button('Continue')).toBeDisabled()
  // Clicked before Premise, which still gets 01: the numbers follow the stages' own order, not the
  // clicks.
  await button(/Testing/).click()
  await button(/Premise/).click()
  await expect.element(page.getByText('2 of 10 picked')).toBeVisible()
  await expect.element(button(/^01 ?Premise/)).toHaveAttribute('aria-pressed', 'true')
  await toggle(/^Pause for approval/).click()
  await expectAccessible()
  await button('Continue').click()
  await expect
    .element(page.getByText('Custom 2 was saved as a draft but couldn’t be published: Not now.'))
    .toBeVisible()

  answer({ 'templates:publish': id => change(id, { status: 'published' }) })
  await goOn()
  // The second try publishes the draft that the first one has left, rather than creating another.
  expect(callsOf('templates:create')).toHaveLength(1)
  const made = stored.find(({ name }) => name === 'Custom 2')!
  expect(made).toMatchObject({ status: 'published', isDefault: false })
  expect(made.stages.map(({ kind, gate }) => [kind, gate])).toEqual([
    ['premise', 'approval'],
    ['testing', 'approval'],
  ])
  expect(lastSavedState()).toMatchObject({ templateId: made.id })
})

test('what a colleague has saved meanwhile is read, and the choice stays', async () => {
  await open()
  await option(/^Short way/).click()
  // With no switch touched there would be nothing to update, and no versions to clash.
  await toggle(/^Pause for approval/).click()
  // The page still holds version 5, so its first update is refused and the list loads again. The
  // second sends version 6 with three stages.
  stored = [shortTemplate({ version: 6, stages: STANDARD.stages.slice(0, 3) }), STANDARD]
  await button('Continue').click()
  await expect.element(page.getByText(/^Short way was saved by someone else meanwhile/)).toBeVisible()
  await expect.element(option(/^Short way · 3 stages/)).toBeChecked()
  await goOn()
  const [id, version, input] = callsOf('templates:update').at(-1) as [string, number, TemplateInput]
  expect([id, version, input.stages.length]).toEqual(['tpl_short', 6, 3])
})

test('a service without templates has the built-in one, and one that is away can be asked again', async () => {
  await open({ 'templates:list': () => refused('The service is resting.') })
  await expect.element(page.getByText('Couldn’t load the templates: The service is resting.')).toBeVisible()
  // Only this code makes the page fall back to the built-in template. The presets are gone then,
  // which leaves one radio button.
  answer({ 'templates:list': () => refused('Not yet.', 'templates_unsupported') })
  await button('Try again').click()
  await expect.element(option(/^Standard MVP/)).toBeChecked()
  await expect.element(page.getByText(/^This workspace runs every project on/)).toBeVisible()
  expect(page.getByRole('radio').elements()).toHaveLength(1)
  await goOn()
  expect(lastSavedState()).toMatchObject({ templateId: 'standard' })
})
