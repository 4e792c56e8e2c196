// The steps of a scenario, as the browser takes them.

import type { ValidationStep } from '../records'
import type { BrowserPage } from './page'
import { look } from './probe'

interface Kind<Step> {
  name(step: Step): string
  /** What went wrong; null when it is as planned. */
  take(page: BrowserPage, step: Step, base: string): Promise<string | null>
}

const STEPS: {
  [Action in ValidationStep['action']]: Kind<Extract<ValidationStep, { action: Action }>>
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
  // Each attempt ends with one anyway.
  screenshot: { name: () => 'screenshot', take: async () => null },
}

/** Null for what isn't on the product's own address: "/\other.example" leads to another. */
function addressOf(path: string, base: string): string | null {
  if (!URL.canParse(path, base)) return null
  const { href, origin } = new URL(path, base)
  return origin === new URL(base).origin ? href : null
}

const kindOf = ({ action }: ValidationStep) => STEPS[action] as Kind<ValidationStep>

/** "expect_text “Tickets”" */
export const nameOfStep = (step: ValidationStep): string => kindOf(step).name(step)

/** What went wrong, and where; null when it is as planned. */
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

/** "Step 3, expect_text “Tickets” on /shop: not on the page"; null when the scenario went as planned. */
export async function takeSteps(
  page: BrowserPage,
  steps: readonly ValidationStep[],
  base: string,
  signal: AbortSignal,
): Promise<string | null> {
  for (const [at, step] of steps.entries()) {
    if (signal.aborted) throw new Error('Canceled.')
    const error = await takeStep(page, step, base)
    if (error) return `Step ${at + 1}, ${error}`
    const next = steps.slice(at + 1).find(({ action }) => action !== 'screenshot')
    const failed = next?.action === 'expect_status' ? null : await failedPage(page, steps.slice(0, at + 1))
    if (failed) return failed
  }
  return null
}

/**
 * A page that isn't there fails the scenario, whatever it says, unless the scenario expects just that. Nor is the sign-in what a
 * user has asked for.
 */
export async function failedPage(
  page: BrowserPage,
  taken: readonly ValidationStep[],
): Promise<string | null> {
  const step = taken.at(-1)
  if (!step) return null
  const kind = kindOf(step)
  const name = `Step ${taken.length}, ${kind.name(step)}`
  if (page.failure) return `${name}: ${page.where} answered ${page.failure}`
  if (page.isDead) return `${name}: the page didn’t load`
  if (page.strayed) return `${name}: ${page.strayed}`
  if (!page.isSentToSignIn) return null
  // Other products show both at the same address.
  const found = await look(page)
  return found?.user || found?.password
    ? `${name}: it asks the user to sign in again, on ${page.where}`
    : null
}
