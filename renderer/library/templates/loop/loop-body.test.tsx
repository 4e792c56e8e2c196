/*
 * Drives the loop body in a browser page as a user would, and checks both what is shown and the
 * draft that results. A small editor holds the draft in state, as the real parent does, and copies
 * it to a variable of the module, where the tests read it. Each test calls `open` first, which
 * sets the starting draft and renders. Within a test the steps build on each other, so the order
 * of the edits matters. Changes reach the page and the variable only after a render, which is why
 * many checks wait or poll.
 */
import { useState } from 'react'
import { MemoryRouter } from 'react-router'
import { describe, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../ui/kit/tokens.css'
import { expectAccessible } from '../../../for-tests/accessibility'
import {
  BUILT_IN_STANDARD,
  draftOf,
  draftProblem,
  newPhase,
  type TemplateDraft,
  toLoopDraft,
} from '../../../projects/template-model'
import { LoopBody } from '.'

/**
 * Shared by all tests as their start and as the measure for `shape`, so edits must make new drafts
 * and leave this one alone.
 */
const standard = toLoopDraft(draftOf(BUILT_IN_STANDARD))
let draft = standard

function Editor({ editable }: { editable: boolean }) {
  const [shown, setShown] = useState(draft)
  // Copied during render, so the variable holds the draft that was last drawn, not one that is
  // still on its way.
  draft = shown
  return (
    <main style={{ display: 'flex', flexDirection: 'column', height: 800 }}>
      <LoopBody draft={shown} editable={editable} toolStatus={null} onChange={setShown} />
    </main>
  )
}

/**
 * The draft has to be set before rendering, because the editor takes it as its initial state.
 * Setting it later would have no effect.
 */
async function open(first: TemplateDraft = standard, editable = true) {
  await page.viewport(1100, 820)
  draft = first
  return render(<Editor editable={editable} />, { wrapper: MemoryRouter })
}

/**
 * Exact, since phases and stages have names that contain each other. Menu items are matched
 * loosely instead, and some by pattern.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('combobox', { name, exact: true })
const item = (name: string | RegExp) => page.getByRole('menuitem', { name })
const phase = (name: string) => page.getByRole('group', { name: `${name} phase`, exact: true })
/**
 * A locator searches again on each use, so it can be made before anything is rendered.
 */
const rules = page.getByRole('list', { name: 'Loop rules' })
/** "Plan 1 2", "Design 3 4" … by the stages' places in the standard template. */
const shape = () =>
  draft.loop!.phases.map(({ name, stageIds }) =>
    [name, ...stageIds.map(id => standard.stages.findIndex(stage => stage.id === id) + 1)].join(' '),
  )

test('shows the loop, and what is decided for its iterations', async () => {
  await open()
  const ring = page.getByRole('img')
  // Six, though the loop has five phases: the closing Maintain step counts as a station on the
  // ring.
  await expect
    .element(ring)
    .toHaveAccessibleName('6 phases around the loop, re-entering at 01 · Premise / Need')
  await expect.element(ring).toHaveTextContent('after stage 10 ships')
  // Name and caption are separate elements, so their text joins without a space. The 02 is
  // Features, where the backlog goes.
  await expect.element(ring).toHaveTextContent('Maintainfeeds 02')
  await expect
    .element(rules)
    .toHaveTextContent('and waits for you there: 01 · Premise / Need runs in the first')
  await expectAccessible()

  await field('Re-enters at').selectOptions('02 · Features')
  await field('Next iteration starts').selectOptions('By hand — Start next iteration')
  // Starting by hand replaces the caption "after stage 10 ships".
  await expect.element(ring).toHaveTextContent('02 · Featureswhen you start it')
  await expect.element(rules).toHaveTextContent('starts at 02 · Features with the backlog')

  const first = button('First iteration only')
  await expect.element(first).toHaveTextContent('3 stages · SPEC.md, styleguide.md, design.pen')
  await first.click()
  const box = (name: string) => page.getByRole('checkbox', { name })
  // Marking Features has to mark Phase breakdown as well, since the plan covers the features.
  await box('Features').click()
  await expect.element(box('Phase breakdown')).toBeChecked()
  await expect.element(page.getByText('The other 5 stages run in every iteration.')).toBeVisible()
  await expectAccessible()
  // Features isn't in the list: unmarking Phase breakdown takes it along, and a click on it would
  // mark both again.
  for (const name of ['Phase breakdown', 'Premise', 'Visual identity', 'Screen flow']) await box(name).click()
  await expect.element(first).toHaveTextContent('None · every stage runs again')
  // An empty choice is also stored as `carryOver: 'none'`, not just as an empty list.
  expect(draft.loop).toMatchObject({ carryOver: 'none', firstIterationStageIds: [] })
  await expect.element(ring).toBeVisible()
})

describe('phases', () => {
  test('take the stages that are dropped on them', async () => {
    await open()
    const features = phase('Plan').getByText('Features')
    await userEvent.dragAndDrop(features, phase('Plan'))
    // Checks identity, not equality: a drop on the stage's own phase must not produce a new draft,
    // even one with the same content.
    expect(draft).toBe(standard)
    await userEvent.dragAndDrop(features, phase('Design'))
    // The stage goes to the end of the phase it is dropped on, hence 2 after 3 and 4.
    await expect.poll(shape).toEqual(['Plan 1', 'Design 3 4 2', 'Build 5 6', 'Test 7', 'Deploy 8 9 10'])

    // Where it is only text to be typed, a stage changes nothing.
    await button('Edit Plan phase').click()
    // A browser would insert dragged text into an input; the name must stay "Plan".
    await userEvent.dragAndDrop(
      phase('Test').getByText('Testing'),
      page.getByRole('textbox', { name: 'Phase name' }),
    )
    await expect.element(page.getByRole('textbox', { name: 'Phase name' })).toHaveValue('Plan')
  })

  test('are added, filled, copied, moved and removed', async () => {
    await open()
    await button('Add phase').click()
    // The name comes from the position, five phases and one more. While it is empty, it can have
    // neither a gate nor a return path.
    await expect.element(phase('Phase 6')).toHaveTextContent('No stages')
    await expect.element(field('After this phase')).toHaveTextContent('Add a stage first')
    await button('Add return path').click()
    await expect.element(item(/Phase 6/)).toBeDisabled()
    // Closes the menu, whose only relevant item is disabled, before the next button is used.
    await userEvent.keyboard('{Escape}')

    await button('Add stage here').click()
    await item(/^Testing/).click()
    await expect.element(page.getByRole('group', { name: '11 · Testing' })).toBeInViewport()
    await expect.element(page.getByRole('textbox', { name: 'Stage name' })).toHaveValue('Testing')
    await page.getByRole('textbox', { name: 'Phase name' }).fill('')
    await expect.element(phase('Untitled phase')).toHaveTextContent('Stage 11')
    // The title falls back to "Untitled phase", but the problem names the phase by its place, as
    // there is no name to give.
    expect(draftProblem(draft)).toBe('Phase 6 needs a name.')

    await button('Add return path').click()
    await item(/^Untitled phase/).click()
    // The path leads to the stage right before the phase's own: 10 for stage 11.
    await expect.element(phase('Untitled phase')).toHaveTextContent('Return to 10 on failure')
    await button('Remove phase').click()
    // Removing a phase keeps its stages and gives them to the phase before. The added stage isn't
    // in the standard template, so `findIndex` gives -1 and it shows as 0.
    expect(shape().at(-1)).toBe('Deploy 8 9 10 0')

    await button('More for Design phase').click()
    await item('01 · Premise / Need').click()
    await button('More for Design phase').click()
    await item('Move up').click()
    await button('More for Build phase').click()
    await item('Copy phase').click()
    // Stage 1 joined the end of Design, and Design then moved above Plan. The copy stands right
    // after Build, and its stages have ids of their own, so both show as 0.
    await expect
      .poll(() => shape().slice(0, 4))
      .toEqual(['Design 3 4 1', 'Plan 2', 'Build 5 6', 'Build copy 0 0'])
  })

  test('say what happens when their checks fail, and after them', async () => {
    await open()
    await phase('Test').click()
    const card = (name: string) => page.getByRole('radio', { name })
    await expect.element(card('Return to a stage')).toHaveAccessibleDescription(/Re-runs 06 · Implementation/)
    // Set to 5 so that the check below can tell a fresh start from a kept value: after pausing and
    // returning again, it is 3.
    await field('Max attempts').selectOptions('5')
    await card('Pause for review').click()
    await expect.element(field('Return to')).toBeDisabled()
    await card('Return to a stage').click()
    await field('Return to').selectOptions('05 · Phase breakdown')
    // Index 3 is the Test phase, after Plan, Design and Build.
    expect(draft.loop!.phases[3]!.onFailure).toEqual({
      action: 'return',
      returnToStageId: 'phase_breakdown',
      maxAttempts: 3,
    })
    await card('Continue to Deploy').click()
    await field('After this phase').selectOptions('Require approval')
    await expect.element(phase('Test')).toHaveTextContent('Approval gate')
    await expectAccessible()

    // Only one phase should show its cards, or the locators by name could match those of two
    // phases.
    await button('Collapse Test phase').click()
    await phase('Plan').click()
    // No stage comes before the first phase, so there is nothing to return to.
    await expect.element(card('Return to a stage')).toBeDisabled()
  })

  test('tell of a way back that leads nowhere any more, and let another be picked', async () => {
    await open()
    await phase('Test').click()
    const target = field('Return to')
    await button('More for Plan phase').click()
    await item('07 · Testing').click()
    // The locator now finds the field of Deploy, whose checks return to Testing.
    await phase('Deploy').click()
    // The stage to return to still stands before the Test phase.
    await expect.element(target).toBeValid()
    await button('More for Deploy phase').click()
    await item(/· Testing/).click()
    // Testing now belongs to Deploy itself and no longer stands before it. The field keeps the old
    // choice and marks it as invalid instead of silently picking another.
    await expect.element(target).toBeInvalid()
    await expect.element(target).toHaveTextContent('Testing')
    await target.selectOptions('06 · Implementation')
    await expect.element(target).toBeValid()
    await expect.poll(() => phase('Deploy').element().textContent).toContain('Return to 06 on failure')
  })

  test('can only be read by who may not edit, and the last one stays', async () => {
    // One phase with all ten stages: no earlier stage to return to, and no other phase that could
    // take its stages.
    const only = { ...newPhase('All'), stageIds: standard.stages.map(({ id }) => id) }
    const one = { ...standard, loop: { ...standard.loop!, phases: [only] } }
    const { unmount } = await open(one)
    await expect.element(button('Add return path')).toBeDisabled()
    await button('More for All phase').click()
    await expect.element(item('Remove phase')).toBeDisabled()
    // Two editors on the page would make each locator match twice.
    await unmount()

    await open(one, false)
    await button('Show All phase').click()
    for (const control of page.getByRole('combobox').elements()) expect(control).toBeDisabled()
    await expect.element(page.getByRole('textbox', { name: 'Phase name' })).toBeDisabled()
    // For readers these buttons are absent, not merely disabled. Fields stay visible but disabled,
    // so that the rules can be read.
    expect(page.getByRole('button', { name: /Add|More|Remove/ }).elements()).toEqual([])
  })
})
