// Signs in with the test account. The sign-in may lead through any pages, also on other hosts. It is done when the browser is
// back at the product, and no form is left. The browser's server types the password: no call has it.

import type { SignInEntry } from '../records'
import { problemIn, whyFailed } from './answers'
import { type BrowserPage, SECRETS } from './page'
import { type Probe, probePage } from './probe'
import { CONSENT, keepSession, PASSWORD_FIELD, SETTLE, SUBMIT, USERNAME_FIELD } from './scripts'
import { takeStep } from './steps'

const MOST_ROUNDS = 10
/** How many rounds a page may stay the same: while it sends a form, and otherwise. */
const LONGEST_BUSY = 6
const LONGEST_IDLE = 3

/** Answers why nobody is signed in, or null when somebody is. */
export async function signIn(
  page: BrowserPage,
  { path, click }: SignInEntry,
  base: string,
  signal: AbortSignal,
): Promise<string | null> {
  const ownAddress = new URL(base)
  const openProblem = await takeStep(page, { action: 'goto', path }, base)
  if (openProblem) return openProblem
  const clickProblem = click ? await takeStep(page, { action: 'click', text: click }, base) : null
  if (clickProblem) return clickProblem

  let submits = 0
  let lastPlace = ''
  let repeats = 0
  /** How many rounds the page has been the same. */
  const countRepeats = (place: string) => {
    repeats = place === lastPlace ? repeats + 1 : 0
    lastPlace = place
    return repeats
  }

  for (let round = 0; round < MOST_ROUNDS; round++) {
    if (signal.aborted) return 'Canceled.'
    const probe = await probePage(page)
    if (!probe) return 'The browser didn’t answer while signing in.'

    const { host } = probe
    const place = host + probe.path
    const isForm = probe.user || probe.password
    if (probe.twoFactor) {
      return `${host} asks for a verification code: use a test account without two-step verification.`
    }

    if (probe.busy) {
      if (countRepeats(place) >= LONGEST_BUSY) return `${place} kept signing in without moving on.`
      await page.run(SETTLE, 'wait for the page')
    } else if (host === ownAddress.host && submits && !isForm && !probe.consent) {
      // Back at the product, with nothing left to fill in: the account is signed in.
      const kept = await page.run(keepSession(ownAddress.origin), 'keep the session')
      return kept.isError ? `Signed in, but the session couldn’t be kept: ${problemIn(kept.text)}` : null
    } else if (isForm) {
      // The same form has come back twice, so the product doesn't accept the account.
      if (submits >= 2 && place === lastPlace) return refusalOf(probe)
      const formProblem = await sendForm(page, probe, place)
      if (formProblem) return formProblem
      submits++
      lastPlace = place
      repeats = 0
    } else if (probe.consent) {
      const allowed = await page.run(CONSENT, 'allow')
      if (allowed.isError) return `Couldn’t accept the consent on ${place}: ${whyFailed(allowed.text)}`
      repeats = 0
    } else {
      if (countRepeats(place) >= LONGEST_IDLE) {
        return `Signing in stopped at ${place}: no sign-in form, consent or way back to ${ownAddress.host}.`
      }
      await page.run(SETTLE, 'wait for the page')
    }
  }
  return `Signing in took more than ${MOST_ROUNDS} pages.`
}

/** Fills in what the form asks for, and sends it. Answers why that has failed, or null. */
async function sendForm(page: BrowserPage, { user, password }: Probe, place: string): Promise<string | null> {
  // When a scenario is sent to this form later, it is seen that the session is over.
  page.signInPages.add(place)
  const failed =
    (user && (await typeSecret(page, 'username', USERNAME_FIELD))) ||
    (password && (await typeSecret(page, 'password', PASSWORD_FIELD)))
  if (failed) return `Couldn’t type the ${failed.what} on ${place}: ${failed.reason}`

  const sent = await page.run(SUBMIT, 'send the form')
  return sent.isError ? `Couldn’t submit the sign-in on ${place}: ${whyFailed(sent.text)}` : null
}

/** Types the account's username or password into a field. Null: it was typed. */
async function typeSecret(page: BrowserPage, what: keyof typeof SECRETS, target: string) {
  const answer = await page.call('browser_type', { element: what, target, text: SECRETS[what] })
  return answer.isError ? { what, reason: whyFailed(answer.text) } : null
}

function refusalOf({ host, alert }: Probe): string {
  const reason = alert?.replace(/[.!\s]+$/, '')
  const sentence = `${host} didn’t accept the test account`
  return reason ? `${sentence}: ${reason}.` : `${sentence}.`
}
