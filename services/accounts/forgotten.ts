// The way back in after a forgotten password: a one-time link to whoever reads the mail of that address. Embedded in
// the application, the link opens in the browser of this computer, so only the application itself may ask for one.

import { Hono } from 'hono'
import type { House } from '../house'
import { answerFailures } from '../http/answers'
import { Refusal } from '../http/refusal'
import { takeKept, updateKept } from '../storage/passing'
import { readEmail } from './email'
import { isInvited, makeLink } from './links'
import { accountOf } from './sign-in'

/** Where the time of the last request is kept, so that nobody asks again at once. */
const LAST_REQUESTS = 'forgotten password'
const LINK_LASTS_MS = 30 * 60_000
const NEXT_REQUEST_MS = 60_000

export function forgottenApp(house: House): Hono {
  const app = new Hono()
  answerFailures(app)
  app.post('/forgot-password', async c => {
    const email = await readEmail(c)
    // Embedded, each link opens the browser, whoever it is for: then all addresses wait together.
    const requestName = house.embedded ? '' : email
    const now = house.now().getTime()
    let isTooSoon = false
    await updateKept<number>(house, LAST_REQUESTS, requestName, lastRequestAt => {
      // A time in the future doesn't count: the clock has been set back since.
      isTooSoon = lastRequestAt !== undefined && lastRequestAt <= now
      // Null changes nothing, so the minute still counts from the earlier request.
      return isTooSoon ? null : { value: now, lastsMs: NEXT_REQUEST_MS }
    })
    if (isTooSoon) throw new Refusal('rate_limited', 'Wait a minute before you ask for another link.')

    const sending = sendLink(house, email)
    if (!house.embedded) {
      // Not waited for: neither the answer nor its time tells others whether there is an account.
      house.inBackground(sending)
      return c.json({ data: { byMail: house.letters.byMail } })
    }
    const opened = await sending.catch(async error => {
      // Whoever got no link may ask for another at once.
      await takeKept(house, LAST_REQUESTS, requestName)
      throw error
    })
    return c.json({ data: { opened } })
  })
  return app
}

/** Sends a link to somebody with an active account or an invite. Answers false when nobody has this address. */
async function sendLink(house: House, email: string): Promise<boolean> {
  const account = await accountOf(house.db, email)
  const isWelcome = account ? account.is_active === 1 : await isInvited(house.db, email, house.now())
  if (!isWelcome) return false

  const link = await makeLink(house, email, LINK_LASTS_MS)
  await house.letters.send({
    to: email,
    subject: 'Choose a new password for Plovin Arbenza',
    text: `Open this link to choose a new password. It works once, for 30 minutes:\n\n${link}\n\nIt signs you out everywhere and removes your passkeys, in case somebody else has your old password.\n\nIf you didn’t ask for it, do nothing: your password stays as it is.`,
    link,
  })
  return true
}
