// From an approved build plan to a product that is built: two phases, each reviewed and merged.

import type { Page } from 'playwright-core'
import type { ProgramDoubles } from '../doubles/programs'

/** Any page is open. `picture` is called where there is something to see. */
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
  await page.getByRole('link', { name: 'Pipeline' }).first().click()
  await page.getByTitle('Open stage 04').click()
  await button('Start implementation').first().click()

  await page.getByText('Should the book be green or blue?').first().waitFor(LONG)
  await picture(page, 'build-question')
  await page.getByLabel('Message to the agent').fill('Green, like the hotel.')
  await button('Send to agent').click()

  const approve = (phase: number) => button(`Approve phase ${phase}`).and(page.locator(':enabled'))
  await approve(1).waitFor(LONG)
  await picture(page, 'build-review')
  await approve(1).click()
  await button('Merge and approve').click()
  await approve(2).waitFor(LONG)
  await approve(2).click()
  await picture(page, 'build-approval')
  await button('Merge and approve the stage').click()
  await page.getByText('Stage 04 approved').waitFor(LONG)
  await picture(page, 'build-done')
}

/** Agents at work, and a machine that has other work. */
const LONG = { timeout: 120_000 }
