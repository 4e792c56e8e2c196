// Reads host names and addresses as people type them into the setup of an environment.

import { isIP } from 'node:net'
import { SetupError } from '../../../../deploy/compose/ports'

const LONGEST_HOST = 253
const LABEL = '[a-z\\d](?:[a-z\\d-]{0,61}[a-z\\d])?'
const HOST = new RegExp(`^${LABEL}(?:\\.${LABEL})+$`)

export const typedText = (value: unknown): string => (value === null ? '' : String(value).trim())

export const isHostname = (name: string): boolean => name.length <= LONGEST_HOST && HOST.test(name)

/** Reads a host name or an IP address. Null: none is given. `field` is the name of the field in the dialog. */
export function placeOf(typed: unknown, stored: string | null | undefined, field: string): string | null {
  if (typed === undefined) return stored ?? null
  const place = typedText(typed).toLowerCase().replace(/\.$/, '')
  if (!place || place === 'localhost' || isIP(place) || isHostname(place)) return place || null
  throw new SetupError(`${field}: enter a host name or an IP address.`)
}
