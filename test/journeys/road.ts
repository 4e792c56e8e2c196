// A person on the road from a premise to production, who knows nothing but what the window offers: at each moment they
// take the one step that is there, whichever stage, question or trouble it belongs to.

import type { Locator, Page } from 'playwright-core'
import { PATIENCE_MS, WORK_MS } from '../patience.mjs'

/** What only a person can say. */
export const DECISIONS: readonly RegExp[] = [
  // In dialogs
  /^Create project$/,
  /^Deploy to production$/,
  /^Release anyway$/,
  /^Merge and approve( the stage)?$/,
  /^Approve( anyway)?$/,
  /^Save$/,
  // On the stages' own screens
  /^Send answers$/,
  /^Approve (brainstorm|SPEC\.md|PRODUCT\.md|logo \+ styleguide|phase \d+)$/,
  /^Approve (Build-result\.md|test deployment)$/,
  /^Approve and go to production$/,
  /^Generate missing flow$/,
  /^Approve design\.pen \+ DESIGN\.md$/,
  /^Select Direction B · Ribbon$/,
  /^Approve Build-plan\.md$/,
  /^Set up (the environment|production)$/,
]

/** Possible at any time: whoever can't approve the result would go round in circles with it. */
const REPEAT = /^Re-run validation$/

/** What an automatic gate begins, too. */
export const BEGINNINGS: readonly RegExp[] = [
  /^Generate (features|directions|screen flow)$/,
  /^Plan phases$/,
  /^Start (implementation|phase \d+)$/,
  /^Run (checks|the checks again|validation)$/,
  REPEAT,
  /^Deploy to test$/,
  // Troubles
  /^(Resume|Resume deployment|Continue|Retry|Try again|Retry from (failed step|step \d+ .*))$/,
  /^Fix with Claude Code$/,
]

export const ONWARDS: readonly RegExp[] = [/^Continue to stage \d+$/, /^(Review|Go to) stage \d+$/]

/** The work on the stage is on another computer, which may be alive. */
export const CONTINUE_HERE: readonly RegExp[] = [/^Stop it and continue here$/, /^Continue here$/]

/** What is on the screen to click. In this order: what is open lies on top. */
const OFFERS: readonly RegExp[] = [...DECISIONS, ...BEGINNINGS, ...ONWARDS, ...CONTINUE_HERE]
const ANYTHING = /./

async function fillIfThere(scope: Locator, label: string, text: string): Promise<void> {
  const field = scope.getByLabel(label)
  if (await field.isVisible()) await field.fill(text)
}

export interface Walk {
  /** The addresses of the two deployments. */
  addresses: { test: string; production: string }
  /** Reached when it is true. */
  until: () => Promise<boolean>
  /** What this person does, when others do the rest. */
  offers?: () => readonly RegExp[]
  /** Hears of each step before it is taken. */
  takes?: (name: string) => unknown
}

const LOOK_MS = 250
/** What was there a moment ago may be gone. */
const GLANCE_MS = 5000
/** Afterwards a person takes the one button that stands out on a stage's screen, whatever it says. */
const HESITATION_MS = 5000
/** Afterwards a person looks at the pipeline for what waits. */
const IDLE_MS = 8000

export async function walk(page: Page, { addresses, until, offers, takes = () => {} }: Walk): Promise<void> {
  let moved = Date.now()
  let looked = Date.now()
  page.setDefaultTimeout(GLANCE_MS)
  try {
    while (!(await until())) {
      const hesitates = Date.now() - moved > HESITATION_MS && page.url().includes('/stage/')
      const known = offers?.() ?? (hesitates ? [...OFFERS, ANYTHING] : OFFERS)
      const name = await step(page, addresses, takes, known).catch(() => null)
      if (name) {
        moved = looked = Date.now()
      } else if (Date.now() - moved > WORK_MS) {
        const offered = await page.locator('button:enabled').allInnerTexts()
        throw new Error(`Nothing leads on. The window offers: ${offered.filter(Boolean).join(' | ')}`)
      } else if (Date.now() - looked > IDLE_MS) {
        looked = Date.now()
        await toWhatWaits(page).catch(() => {})
      }
      await page.waitForTimeout(LOOK_MS)
    }
  } finally {
    page.setDefaultTimeout(PATIENCE_MS)
  }
}

/** Gives the name of what was clicked. */
async function step(
  page: Page,
  addresses: Walk['addresses'],
  takes: NonNullable<Walk['takes']>,
  offers: readonly RegExp[],
): Promise<string | null> {
  const dialog = page.locator('[role="dialog"], [role="alertdialog"]').last()
  const inDialog = await dialog.isVisible()
  const scope = inDialog ? dialog : page.locator('body')
  if (inDialog) {
    await fillIfThere(scope, 'Type DEPLOY to confirm', 'DEPLOY')
    await fillIfThere(scope, 'Test address', addresses.test)
    await fillIfThere(scope, 'Production address', addresses.production)
  } else {
    const assumption = page.getByRole('checkbox', { name: 'There is one book for the whole hotel.' })
    if ((await assumption.isVisible()) && !(await assumption.isChecked())) await assumption.click()
    const send = page.getByRole('button', { name: 'Send answers' })
    const answers = offers.some(offer => offer.test('Send answers'))
    if (answers && (await send.isVisible()) && !(await send.isEnabled())) {
      // The agent may have asked before.
      await page.getByText('Guests', { exact: true }).last().click()
    }
  }
  // What is only possible is shown quietly: a merged phase can be deployed to test, too.
  const leads = page.locator(':enabled:not([data-variant="ghost"])')
  const standsOut = page.locator('main :enabled[data-variant="primary"]')
  for (const name of offers) {
    const button = scope
      .getByRole('button', { name })
      .and(name === ANYTHING || name === REPEAT ? standsOut : leads)
      .first()
    if (!(await button.isVisible())) continue
    const said = await button.innerText()
    await takes(said)
    await button.click()
    return said
  }
  return null
}

/** The stage that isn't done yet, as the pipeline shows it. */
export async function toWhatWaits(page: Page): Promise<void> {
  if (await page.locator('[role="dialog"]').isVisible()) return
  const pipeline = page.getByRole('link', { name: 'Pipeline' }).first()
  // After an accident the window may have forgotten which project it showed.
  if ((await pipeline.getAttribute('aria-disabled')) === 'true') {
    await page.getByRole('link', { name: 'Projects', exact: true }).click()
    await page.getByRole('listitem').filter({ hasText: 'Guest Book' }).getByRole('button').first().click()
  }
  await pipeline.click()
  await page
    .getByRole('button', { name: /^Open stage \d+$/ })
    .first()
    .click()
}
