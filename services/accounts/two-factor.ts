// The second factor: six digits that go out by mail, for one session.

import { randomInt } from 'node:crypto'
import { type House, hashOf } from '../house'
import { Refusal } from '../http/refusal'
import { logForOperator } from '../http/source'
import { mayTry, succeeded } from './attempts'
import type { Holder } from './callers'

const RESEND_MS = 60_000
const VALID_MS = 10 * 60_000

export async function sendCode(house: House, holder: Holder): Promise<void> {
  const now = house.now()
  const code = String(randomInt(1_000_000)).padStart(6, '0')
  const sent = await house.db
    .updateTable('sessions')
    .set({ code_hash: codeHash(holder, code), code_sent_at: now.toISOString() })
    .where('id', '=', holder.session_id)
    .where(of =>
      of.or([
        of('code_sent_at', 'is', null),
        of('code_sent_at', '<=', new Date(now.getTime() - RESEND_MS).toISOString()),
      ]),
    )
    .executeTakeFirst()
  if (!sent.numUpdatedRows) {
    const { code_sent_at } = await house.db
      .selectFrom('sessions')
      .select('code_sent_at')
      .where('id', '=', holder.session_id)
      .executeTakeFirstOrThrow()
    const wait = Math.max(1, Math.ceil((Date.parse(code_sent_at ?? '') + RESEND_MS - now.getTime()) / 1000))
    throw new Refusal('rate_limited', `Wait ${wait} s before asking for a new code.`, { retryAfter: wait })
  }
  try {
    await house.letters.send({
      to: holder.email,
      subject: 'Your Plovin Arbenza code',
      text: `${code} is your code to sign in to Plovin Arbenza. It is valid for 10 minutes.\n\nIf you didn’t ask for it, somebody knows your password: choose a new one.`,
    })
  } catch (error) {
    console.error('[services] code', error)
    await mayAskAgain(house, holder, now)
    throw new Refusal(
      'not_sent',
      'The code couldn’t be e-mailed. Try again, or ask whoever runs this server to look at its mail.',
    )
  }
}

/** Nobody waits after a code that never came. It stays valid: the letter is kept for the server's operator. */
async function mayAskAgain(house: House, holder: Holder, now: Date): Promise<void> {
  await house.db
    .updateTable('sessions')
    .set({ code_sent_at: new Date(now.getTime() - RESEND_MS).toISOString() })
    .where('id', '=', holder.session_id)
    .where('code_sent_at', '=', now.toISOString())
    .execute()
}

export async function verifyCode(house: House, holder: Holder, code: string, source: string) {
  if (!(await mayTry(house, `code ${holder.id}`))) {
    throw new Refusal('rate_limited', 'Too many attempts. Ask for a new code.')
  }
  const accepted = await house.db
    .updateTable('sessions')
    .set({ two_factor_at: house.now().toISOString(), code_hash: null })
    .where('id', '=', holder.session_id)
    .where('code_hash', '=', codeHash(holder, code))
    .where('code_sent_at', '>', new Date(house.now().getTime() - VALID_MS).toISOString())
    .executeTakeFirst()
  logForOperator(house, source, `Code ${accepted.numUpdatedRows ? 'accepted' : 'refused'}: ${holder.email}`)
  if (!accepted.numUpdatedRows) {
    throw new Refusal('validation_failed', 'This code is wrong or has expired. Check the latest mail.')
  }
  await succeeded(house, `code ${holder.id}`)
}

const codeHash = (holder: Holder, code: string) => hashOf(`${holder.session_id} ${code.trim()}`)
