// From approved features to an approved build plan, in a pipeline that goes straight to the build.

import type { Page } from 'playwright-core'

/** Begins where the project's pipeline is open. `picture` is called where there is something to see. */
export async function planTheBuild(
  page: Page,
  picture: (page: Page, name: string) => unknown = () => {},
): Promise<void> {
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  await publishShortPipeline(page)

  await button('Change pipeline').click()
  await page.getByText('Straight to code').click()
  await button('Switch to Straight to code').click()
  await page.getByRole('group', { name: '03 · Phases' }).waitFor()
  await page.getByTitle('Open stage 03').click()

  await button('Plan phases').first().click()
  const phase = (title: string) => page.getByRole('region', { name: title })
  const feature = page.locator('[data-feature="host-sign-in"]')

  // Scoped to a region, the card's locator matches once the card sits in that phase. So the wait
  // in phase 1 shows that the drop took effect, and the picture can't be taken too early.
  await phase('Phase 2 · Host').locator(feature).dragTo(page.locator('[data-feature="sign-the-book"]'))
  await phase('Phase 1 · Book').locator(feature).waitFor()
  await picture(page, 'build-plan')

  // The menu takes the card back to phase 2, so that phase has its feature again when it is edited
  // and approved.
  await button('Host sign-in').click()
  await page.getByRole('menuitem', { name: 'Move to Phase 2 · Host' }).click()
  await phase('Phase 2 · Host').locator(feature).waitFor()

  await button('Actions for Phase 2 · Host').click()
  await page.getByRole('menuitem', { name: 'Edit phase…' }).click()
  await page.getByLabel('Weeks').fill('2')
  await picture(page, 'build-plan-phase')
  await button('Save phase').click()
  // Phase 2 starts in week 2, so with two weeks it ends in 2 + 2 − 1 = 3.
  await phase('Phase 2 · Host').getByText('Weeks 2–3').waitFor()

  await page.getByRole('checkbox', { name: 'There is one book for the whole hotel.' }).click()
  await button('Approve Build-plan.md').click()
  await page.getByText('04 · Build').first().waitFor()

  await page.getByRole('link', { name: 'Pipeline' }).first().click()
  await page.getByTitle('Open stage 03').click()
  await page.getByText('Merged into main').waitFor()
}

async function publishShortPipeline(page: Page): Promise<void> {
  await page.evaluate(async () => {
    // Declared inside the callback because that runs in the page, where this module's variables
    // don't exist. The order of the keys becomes the order of the stages: `phase_breakdown` comes
    // third, which gives the `03 · Phases` and `Open stage 03` that the journey looks for.
    const kinds = {
      premise: 'Premise',
      features: 'Features',
      phase_breakdown: 'Phases',
      implementation: 'Build',
    }
    const { templates } = window.plovin!
    const created = await templates.create({
      name: 'Straight to code',
      description: '',
      isDefault: false,
      kind: 'linear',
      loop: null,
      stages: Object.entries(kinds).map(([kind, name]) => ({
        id: kind,
        kind: kind as keyof typeof kinds,
        name,
        artifactName: '',
        tools: ['claude_code'],
        gate: 'approval',
        maxAttempts: 3,
        mode: null,
      })),
    })
    // A refusal comes back as a value. Thrown here, it rejects `evaluate` and ends the journey
    // with its message; otherwise the journey would wait in vain for a pipeline to choose.
    if (!created.ok) throw new Error(created.error.message)
    const published = await templates.publish(created.data.id)
    if (!published.ok) throw new Error(published.error.message)
  })
}
