// The way back in after a forgotten password: a one-time link to whoever reads the mail of that address. Embedded in the
// application, the link opens in the browser of this computer, so only the application itself may ask for one.

import { Hono } from 'hono'
import type { House } from '../house'
import { answerFailures } from '../http/answers'
import { Refusal } from '../http/refusal'
import { takeKept, updateKept } from '../storage/passing'
import { givenEmail } from './email'
import { isInvited, makeLink } from './links'
import { accountOf } from './sign-in'

const ASKED = 'forgotten password'
const LASTS_MS = 30 * 60_000
const AGAIN_MS = 60_000

export function forgottenApp(house: House): Hono {
  const app = new Hono()
  answerFailures(app)
  app.post('/forgot-password', async c => {
    const email = await givenEmail(c)
    // Embedded, each one opens the browser, whoever it is for.
    const turn = house.embedded ? '' : email
    const now = house.now().getTime()
    let again = false
    await updateKept<number>(house, ASKED, turn, asked => {
      // The clock may have been set back since.
      again = asked !== undefined && asked <= now
      return again ? null : { value: now, lastsMs: AGAIN_MS }
    })
    if (again) throw new Refusal('rate_limited', 'Wait a minute before you ask for another link.')
    const sending = sendLink(house, email)
    if (!house.embedded) {
      // Not waited for: neither the answer nor its time tells others whether there is an account.
      house.inBackground(sending)
      return c.json({ data: { byMail: house.letters.byMail } })
    }
    const opened = await sending.catch(async error => {
      await takeKept(house, ASKED, turn)
      throw error
    })
    return c.json({ data: { opened } })
  })
  return app
}

/** False: nobody here has this address. */
async function sendLink(house: House, email: string): Promise<boolean> {
  const account = await accountOf(house.db, email)
  if (account ? !account.is_active : !(await isInvited(house.db, email, house.now()))) return false
  const link = await makeLink(house, email, LASTS_MS)
  await house.letters.send({
    to: email,
    subject: 'Choose a new password for Plovin Arbenza',
    text: `Open this link to choose a new password. It works once, for 30 minutes:\n\n${link}\n\nIt signs you out everywhere and removes your passkeys, in case somebody else has your old password.\n\nIf you didn’t ask for it, do nothing: your password stays as it is.`,
    link,
  })
  return true
}
