import { z } from 'zod'

/** An address as it is stored and compared: in lower case. */
export const Email = z
  .string()
  .trim()
  .max(254)
  .regex(/^[^\s@,;<>"]+@[^\s@,;<>"]+\.[^\s@,;<>"]+$/, 'This isn’t an e-mail address.')
  .transform(address => address.toLowerCase())
