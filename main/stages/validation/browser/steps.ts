// Takes the steps of a scenario in the browser, and words what has gone wrong.

import type { ValidationStep } from '../records'
import type { BrowserPage } from './page'
import { probePage } from './probe'

interface StepKind<Step> {
  name(step: Step): string
  /** Answers what went wrong, or null. */
  take(page: BrowserPage, step: Step, base: string): Promise<string | null>
}

const STEPS: {
  [Action in ValidationStep['action']]: StepKind<Extract<ValidationStep, { action: Action }>>
} = {
  goto: {
    name: ({ path }) => `goto ${path}`,
    async take(page, { path }, base) {
      const address = addressOf(path, base)
      return address ? page.open(address) : `it leads away from ${new URL(base).host}`
    },
  },
  expect_status: {
    name: ({ status }) => `expect_status ${status}`,
    async take(page, { status }) {
      const answered = await page.expect(status)
      return answered && `it answered ${answered}`
    },
  },
  expect_text: {
    name: ({ text }) => `expect_text “${text}”`,
    async take(page, { text }) {
      if (await page.shows(text)) return null
      return page.failure ? `it answered ${page.failure}` : 'not on the page'
    },
  },
  click: {
    name: ({ text }) => `click “${text}”`,
    take: (page, { text }) => page.click(text),
  },
  // There is nothing to do, since each attempt ends with a screenshot anyway.
  screenshot: { name: () => 'screenshot', take: async () => null },
}

/** The whole address of a path. Null: it leads away from the product, as "/\other.example" does. */
function addressOf(path: string, base: string): string | null {
  if (!URL.canParse(path, base)) return null
  const { href, origin } = new URL(path, base)
  return origin === new URL(base).origin ? href : null
}

const kindOf = ({ action }: ValidationStep) => STEPS[action] as StepKind<ValidationStep>

/** "expect_text “Tickets”" */
export const nameOfStep = (step: ValidationStep): string => kindOf(step).name(step)

/** Takes one step. Answers what went wrong and where, or null. */
export async function takeStep(
  page: BrowserPage,
  step: ValidationStep,
  base: string,
): Promise<string | null> {
  const kind = kindOf(step)
  if (step.action === 'expect_status' && !page.address) return 'expect_status before any page was opened'
  const place = step.action === 'goto' ? '' : ` on ${page.where}`
  const problem = await kind.take(page, step, base)
  return problem && `${kind.name(step)}${place}: ${problem}`
}

/** Takes all steps. Answers null, or what went wrong: "Step 3, expect_text “Tickets” on /shop: not on the page" */
export async function takeSteps(
  page: BrowserPage,
  steps: readonly ValidationStep[],
  base: string,
  signal: AbortSignal,
): Promise<string | null> {
  for (const [index, step] of steps.entries()) {
    if (signal.aborted) throw new Error('Canceled.')
    const error = await takeStep(page, step, base)
    if (error) return `Step ${index + 1}, ${error}`

    // A page with an error status fails the scenario, unless the next step expects that status.
    const next = steps.slice(index + 1).find(({ action }) => action !== 'screenshot')
    if (next?.action === 'expect_status') continue
    const problem = await failedPage(page, steps.slice(0, index + 1))
    if (problem) return problem
  }
  return null
}

/**
 * Why the page that is open now fails the scenario, whatever text it shows: it has an error status, belongs to another address,
 * or asks a signed-in user to sign in again. Null: it doesn't. `takenSteps` are the steps so far.
 */
export async function failedPage(
  page: BrowserPage,
  takenSteps: readonly ValidationStep[],
): Promise<string | null> {
  const step = takenSteps.at(-1)
  if (!step) return null
  const kind = kindOf(step)
  const name = `Step ${takenSteps.length}, ${kind.name(step)}`
  if (page.failure) return `${name}: ${page.where} answered ${page.failure}`
  if (page.isDead) return `${name}: the page didn’t load`
  if (page.strayReason) return `${name}: ${page.strayReason}`
  if (!page.isSentToSignIn) return null
  // Some products show the sign-in form and other pages at the same address, so the form itself must be there.
  const found = await probePage(page)
  return found?.user || found?.password
    ? `${name}: it asks the user to sign in again, on ${page.where}`
    : null
}
