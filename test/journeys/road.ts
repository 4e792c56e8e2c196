// A person on the road from a premise to production, who knows nothing but what the window offers: at each moment they
// take the one step that is there, whichever stage, question or trouble it belongs to.

import type { Locator, Page } from 'playwright-core'
import { PATIENCE_MS, WORK_MS } from '../patience.mjs'

/** The buttons for what only a person can decide. */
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

/**
 * This button is there at any time. Somebody who can't approve the result would click it again and again, so it counts only where it
 * is the main one.
 */
const REPEAT_VALIDATION = /^Re-run validation$/

/** The buttons that begin work or set it going again. With automatic gates, the application begins the work by itself. */
export const BEGINNINGS: readonly RegExp[] = [
  /^Generate (features|directions|screen flow)$/,
  /^Plan phases$/,
  /^Start (implementation|phase \d+)$/,
  /^Run (checks|the checks again|validation)$/,
  REPEAT_VALIDATION,
  /^Deploy to test$/,
  // Troubles
  /^(Resume|Resume deployment|Continue|Retry|Try again|Retry from (failed step|step \d+ .*))$/,
  /^Fix with Claude Code$/,
]

/** The buttons that lead to another stage. */
export const ONWARDS: readonly RegExp[] = [/^Continue to stage \d+$/, /^(Review|Go to) stage \d+$/]

/** The buttons where the work on a stage runs on another computer, or has stopped there. */
export const CONTINUE_HERE: readonly RegExp[] = [/^Stop it and continue here$/, /^Continue here$/]

/** All of them in the order in which a person looks for them: a dialog lies on top of everything else. */
const ALL_BUTTONS: readonly RegExp[] = [...DECISIONS, ...BEGINNINGS, ...ONWARDS, ...CONTINUE_HERE]
const ANYTHING = /./

async function fillIfThere(scope: Locator, label: string, text: string): Promise<void> {
  const field = scope.getByLabel(label)
  if (await field.isVisible()) await field.fill(text)
}

export interface Walk {
  /** The addresses of the two deployments. */
  addresses: { test: string; production: string }
  /** The walk ends when it answers true. */
  until: () => Promise<boolean>
  /** The buttons that this person clicks, when others do the rest. It is asked before each step. */
  buttons?: () => readonly RegExp[]
  /** Gets the text of each button before it is clicked, and is waited for. */
  onClick?: (text: string) => unknown
}

/** How long a person waits before the next look at the window. */
const LOOK_MS = 250
/** How long a person tries to click something. It may have gone since they saw it. */
const CLICK_MS = 5000
/** After so long without a step, a person takes the one button that stands out on a stage's screen, whatever it says. */
const HESITATION_MS = 5000
/** After so long without a step, a person looks at the pipeline for the stage that waits. */
const IDLE_MS = 8000

export async function walk(
  page: Page,
  { addresses, until, buttons, onClick = () => {} }: Walk,
): Promise<void> {
  let lastStepAt = Date.now()
  let lastLookAt = Date.now()
  page.setDefaultTimeout(CLICK_MS)
  try {
    while (!(await until())) {
      const hesitates = Date.now() - lastStepAt > HESITATION_MS && page.url().includes('/stage/')
      const wanted = buttons?.() ?? (hesitates ? [...ALL_BUTTONS, ANYTHING] : ALL_BUTTONS)
      const hasClicked = await takeStep(page, { addresses, wanted, onClick }).catch(() => false)
      if (hasClicked) {
        lastStepAt = Date.now()
        lastLookAt = Date.now()
      } else if (Date.now() - lastStepAt > WORK_MS) {
        const offered = await page.locator('button:enabled').allInnerTexts()
        throw new Error(`Nothing leads on. The window offers: ${offered.filter(Boolean).join(' | ')}`)
      } else if (Date.now() - lastLookAt > IDLE_MS) {
        lastLookAt = Date.now()
        await openWaitingStage(page).catch(() => {})
      }
      await page.waitForTimeout(LOOK_MS)
    }
  } finally {
    page.setDefaultTimeout(PATIENCE_MS)
  }
}

interface Step {
  addresses: Walk['addresses']
  /** In the order in which they are looked for. */
  wanted: readonly RegExp[]
  onClick: NonNullable<Walk['onClick']>
}

/** Fills in what the screen asks for, and clicks the first wanted button. False when there is none. */
async function takeStep(page: Page, { addresses, wanted, onClick }: Step): Promise<boolean> {
  const dialog = page.locator('[role="dialog"], [role="alertdialog"]').last()
  const inDialog = await dialog.isVisible()
  const scope = inDialog ? dialog : page.locator('body')
  if (inDialog && (await dialog.getByText('Close this and look at it first.').isVisible())) {
    await dialog.getByRole('button', { name: 'Cancel' }).click()
    return true
  }
  if (inDialog) {
    await fillIfThere(scope, 'Type DEPLOY to confirm', 'DEPLOY')
    await fillIfThere(scope, 'Test address', addresses.test)
    await fillIfThere(scope, 'Production address', addresses.production)
  } else {
    await tickAssumption(page)
    if (wanted.some(name => name.test('Send answers'))) await answerQuestion(page)
  }

  // What is possible but leads nowhere is shown quietly: a merged phase can be deployed to test, too.
  const leadsOn = page.locator(':enabled:not([data-variant="ghost"])')
  const mainButton = page.locator('main :enabled[data-variant="primary"]')
  for (const name of wanted) {
    const button = scope
      .getByRole('button', { name })
      .and(name === ANYTHING || name === REPEAT_VALIDATION ? mainButton : leadsOn)
      .first()
    if (!(await button.isVisible())) continue
    await onClick(await button.innerText())
    await button.click()
    return true
  }
  return false
}

/** Without the tick, the build plan would be approved with an unconfirmed assumption. */
async function tickAssumption(page: Page): Promise<void> {
  const assumption = page.getByRole('checkbox', { name: 'There is one book for the whole hotel.' })
  if ((await assumption.isVisible()) && !(await assumption.isChecked())) await assumption.click()
}

async function answerQuestion(page: Page): Promise<void> {
  const send = page.getByRole('button', { name: 'Send answers' })
  if (!(await send.isVisible()) || (await send.isEnabled())) return
  // The agent may have asked the same before: the last question is the open one.
  await page.getByText('Guests', { exact: true }).last().click()
}

/** Opens the stage that the pipeline leads to: the first that isn't done. */
export async function openWaitingStage(page: Page): Promise<void> {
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
