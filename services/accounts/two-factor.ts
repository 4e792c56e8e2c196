// The second factor: six digits that go out by mail, for one session.

import { randomInt } from 'node:crypto'
import { type House, hashOf } from '../house'
import { Refusal } from '../http/refusal'
import { logForOperator } from '../http/source'
import { clearMisses, startAttempt } from './attempts'
import type { Holder } from './callers'

/** Whoever wants another code waits this long after the last. */
const RESEND_MS = 60_000
const VALID_MS = 10 * 60_000

/** Sends a new code for this session, in place of an earlier one. Refuses when the last was sent just before. */
export async function sendCode(house: House, holder: Holder): Promise<void> {
  const now = house.now()
  const code = String(randomInt(1_000_000)).padStart(6, '0')
  const stored = await house.db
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
  if (!stored.numUpdatedRows) throw await tooSoon(house, holder, now)

  try {
    await house.letters.send({
      to: holder.email,
      subject: 'Your Plovin Arbenza code',
      text: `${code} is your code to sign in to Plovin Arbenza. It is valid for 10 minutes.\n\nIf you didn’t ask for it, somebody knows your password: choose a new one.`,
    })
  } catch (error) {
    console.error('[services] code', error)
    await allowResend(house, holder, now)
    throw new Refusal(
      'not_sent',
      'The code couldn’t be e-mailed. Try again, or ask whoever runs this server to look at its mail.',
    )
  }
}

/** The refusal that says how long to wait for another code. */
async function tooSoon(house: House, holder: Holder, now: Date): Promise<Refusal> {
  const { code_sent_at } = await house.db
    .selectFrom('sessions')
    .select('code_sent_at')
    .where('id', '=', holder.session_id)
    .executeTakeFirstOrThrow()
  const resendAt = Date.parse(code_sent_at ?? '') + RESEND_MS
  const seconds = Math.max(1, Math.ceil((resendAt - now.getTime()) / 1000))
  return new Refusal('rate_limited', `Wait ${seconds} s before asking for a new code.`, {
    retryAfter: seconds,
  })
}

/**
 * After a code that couldn't be mailed, nobody has to wait for the next. The code stays valid: its letter is kept for
 * the server's operator, who can pass it on.
 */
async function allowResend(house: House, holder: Holder, now: Date): Promise<void> {
  await house.db
    .updateTable('sessions')
    .set({ code_sent_at: new Date(now.getTime() - RESEND_MS).toISOString() })
    .where('id', '=', holder.session_id)
    .where('code_sent_at', '=', now.toISOString())
    .execute()
}

/**
 * Lets the session in when this is the code that was sent last. `source` is the address that the request comes from.
 */
export async function verifyCode(house: House, holder: Holder, code: string, source: string) {
  if (!(await startAttempt(house, `code ${holder.id}`))) {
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
  await clearMisses(house, `code ${holder.id}`)
}

const codeHash = (holder: Holder, code: string) => hashOf(`${holder.session_id} ${code.trim()}`)
