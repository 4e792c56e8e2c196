// E-mail addresses, which tell accounts and invites apart.

import type { Context } from 'hono'
import { z } from 'zod'
import { Refusal } from '../http/refusal'

/** An address as it is stored and compared: in lower case. */
export const Email = z
  .string()
  .trim()
  // The pattern's time grows with the square of the length, and anyone may ask.
  .max(254, { error: 'This isn’t an e-mail address.', abort: true })
  .regex(/^[^\s\p{Cc}@,;<>"]+@[^\s\p{Cc}@,;<>"]+\.[^\s\p{Cc}@,;<>"]+$/u, 'This isn’t an e-mail address.')
  .transform(address => address.toLowerCase())

/** The field `email` of a request's body. Refuses the request when it has none that is an address. */
export async function readEmail(c: Context): Promise<string> {
  const body = await c.req.json().catch(() => null)
  const email = Email.safeParse(body?.email)
  if (!email.success) throw new Refusal('invalid_email', 'Enter a valid email.')
  return email.data
}
