// From an approved build plan to a product that is built: two phases, each reviewed and merged.

import type { Page } from 'playwright-core'
import type { ProgramDoubles } from '../doubles/programs'

/** Agents at work, and a machine that has other work. */
export const LONG = { timeout: 120_000 }

/** Any page is open. */
export async function startBuilding(page: Page): Promise<void> {
  await page.getByRole('link', { name: 'Pipeline' }).first().click()
  await page.getByTitle('Open stage 04').click()
  await page.getByRole('button', { name: 'Start implementation' }).first().click()
}

/** It is there when the phase is built. */
export const reviewOf = (page: Page, phase: number) =>
  page.getByRole('button', { name: `Approve phase ${phase}`, exact: true }).and(page.locator(':enabled'))

/** `picture` is called where there is something to see. */
export async function buildTheProduct(
  page: Page,
  programs: ProgramDoubles,
  picture: (page: Page, name: string) => unknown = () => {},
): Promise<void> {
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  programs.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'colours.css', content: 'a { color: inherit }\n' },
    { say: 'The book needs a colour.\n\nQUESTION: Should the book be green or blue?' },
  ])
  await startBuilding(page)
  await page.getByText('Should the book be green or blue?').first().waitFor(LONG)
  await picture(page, 'build-question')
  await page.getByLabel('Message to the agent').fill('Green, like the hotel.')
  await button('Send to agent').click()

  await reviewOf(page, 1).waitFor(LONG)
  await picture(page, 'build-review')
  await reviewOf(page, 1).click()
  await button('Merge and approve').click()
  await reviewOf(page, 2).click(LONG)
  await picture(page, 'build-approval')
  await button('Merge and approve the stage').click()
  await page.getByText('Stage 04 approved').waitFor(LONG)
  await picture(page, 'build-done')
}
