// Signs the test account in: through whatever pages the product's sign-in leads, until the browser is back and no form is
// left. The password is typed by the browser's server, which alone knows it.

import type { SignInEntry } from '../records'
import { problemIn, whyFailed } from './answers'
import { type BrowserPage, SECRETS } from './page'
import { look, type Probe } from './probe'
import { CONSENT, keepSession, PASSWORD_FIELD, SETTLE, SUBMIT, USERNAME_FIELD } from './scripts'
import { takeStep } from './steps'

const ROUNDS = 10
/** So often a page may stay as it is, while it sends a form and otherwise. */
const LONGEST_BUSY = 6
const LONGEST_IDLE = 3

/** Why nobody is signed in; null when somebody is. */
export async function signIn(
  page: BrowserPage,
  { path, click }: SignInEntry,
  base: string,
  signal: AbortSignal,
): Promise<string | null> {
  const own = new URL(base)
  const entry =
    (await takeStep(page, { action: 'goto', path }, base)) ??
    (click ? await takeStep(page, { action: 'click', text: click }, base) : null)
  if (entry) return entry

  let submits = 0
  let last = ''
  let repeats = 0
  const stays = (place: string) => {
    repeats = place === last ? repeats + 1 : 0
    last = place
    return repeats
  }

  for (let round = 0; round < ROUNDS; round++) {
    if (signal.aborted) return 'Canceled.'
    const found = await look(page)
    if (!found) return 'The browser didn’t answer while signing in.'
    const { host, user, password } = found
    const place = host + found.path
    const isForm = user || password
    if (found.twoFactor) {
      return `${host} asks for a verification code: use a test account without two-step verification.`
    }
    if (found.busy) {
      if (stays(place) >= LONGEST_BUSY) return `${place} kept signing in without moving on.`
      await page.run(SETTLE, 'wait for the page')
    } else if (host === own.host && submits && !isForm && !found.consent) {
      const kept = await page.run(keepSession(own.origin), 'keep the session')
      return kept.isError ? `Signed in, but the session couldn’t be kept: ${problemIn(kept.text)}` : null
    } else if (isForm) {
      if (submits >= 2 && place === last) return refused(found)
      page.forms.add(place)
      const failed =
        (user && (await type(page, 'username', USERNAME_FIELD))) ||
        (password && (await type(page, 'password', PASSWORD_FIELD)))
      if (failed) return `Couldn’t type the ${failed.what} on ${place}: ${failed.reason}`
      const sent = await page.run(SUBMIT, 'send the form')
      if (sent.isError) return `Couldn’t submit the sign-in on ${place}: ${whyFailed(sent.text)}`
      submits++
      last = place
      repeats = 0
    } else if (found.consent) {
      const given = await page.run(CONSENT, 'allow')
      if (given.isError) return `Couldn’t accept the consent on ${place}: ${whyFailed(given.text)}`
      repeats = 0
    } else {
      if (stays(place) >= LONGEST_IDLE) {
        return `Signing in stopped at ${place}: no sign-in form, consent or way back to ${own.host}.`
      }
      await page.run(SETTLE, 'wait for the page')
    }
  }
  return `Signing in took more than ${ROUNDS} pages.`
}

async function type(page: BrowserPage, what: keyof typeof SECRETS, target: string) {
  const answer = await page.call('browser_type', { element: what, target, text: SECRETS[what] })
  return answer.isError ? { what, reason: whyFailed(answer.text) } : null
}

function refused({ host, alert }: Probe): string {
  const reason = alert?.replace(/[.!\s]+$/, '')
  return `${host} didn’t accept the test account${reason ? `: ${reason}` : ''}.`
}
