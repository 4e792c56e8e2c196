// What the agent would like to have in the setup. It has read texts that others have written, so it moves no address by itself:
// that counts only where the user has named it, and else is a suggestion.

import { SETUP_FIELDS } from '../../../../common/deploy-setup'
import type { SetupInput, SetupView } from '../../common/deploying/setup/records'
import { textOf } from '../../common/json-answer'
import { isObject } from '../../common/text'
import { LONGEST_PLACE, setupChanges } from '../diagnosis/answer'
import type { SetupChangeRow, SetupChanges } from '../records'

export type Proposal = Pick<SetupInput, keyof typeof SETUP_FIELDS>
type Field = keyof Proposal

const FIELDS = Object.keys(SETUP_FIELDS) as Field[]

const isAutomatic = (value: unknown): boolean =>
  typeof value === 'string' && /^auto(?:matic)?$/i.test(value.trim())

/** Only what has the right form. */
export function proposalIn(given: unknown): Proposal {
  if (!isObject(given)) return {}
  const proposal: Proposal = { ...setupChanges(given) }
  for (const field of ['composeFile', 'composeService'] as const) {
    const place = textOf(given[field], LONGEST_PLACE)
    if (place) proposal[field] = place
  }
  if (Array.isArray(given.ports)) {
    const rows = given.ports
      .filter(isObject)
      .map(({ container, host }) => ({ container: Number(container), host: Number(host) }))
      .filter(({ container, host }) => Number.isInteger(container) && Number.isInteger(host))
    if (rows.length) proposal.ports = rows.slice(0, 10)
  } else if (isAutomatic(given.ports)) {
    proposal.ports = ''
  } else if (isAutomatic(given.hostPorts)) {
    proposal.hostPorts = ''
  } else if (
    Array.isArray(given.hostPorts) &&
    given.hostPorts.length === 2 &&
    given.hostPorts.every(Number.isInteger)
  ) {
    proposal.hostPorts = given.hostPorts
  }
  return proposal
}

/** What the proposal would change in the setup, row by row. Equal values are left out. */
export function changesOf(proposal: Proposal, setup: SetupView | null): SetupChangeRow[] {
  const now: Record<string, unknown> = { ...setup, dockerfile: setup?.dockerfile ?? 'Dockerfile' }
  return fieldsOf(proposal)
    .map(field => ({
      field: SETUP_FIELDS[field].label,
      before: shown(now[field]),
      after: shown(proposal[field]),
    }))
    .filter(({ before, after }) => before !== after)
}

const fieldsOf = (proposal: Proposal): Field[] => FIELDS.filter(field => Object.hasOwn(proposal, field))

const pick = (proposal: Proposal, fields: readonly Field[]): Proposal =>
  Object.fromEntries(fields.map(field => [field, proposal[field]]))

export function shown(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'on' : 'off'
  if (!Array.isArray(value)) return String(value ?? '') || '—'
  const items = value.map(item => (isObject(item) ? `${item.container}→${item.host}` : String(item)))
  return items.join(', ') || '—'
}

/** These fields are read where the image is built. */
export const needsBuild = ({ dockerfile, composeFile, composeService }: Proposal): boolean =>
  [dockerfile, composeFile, composeService].some(value => value !== undefined)

// ── Whose wish it is ─────────────────────────────────────────────────────────────────────────────────────────────

const ADDRESSES: Field[] = ['hostname', 'forwardHost', 'dnsTarget', 'proxied', 'extraHosts']
export const movesAddress = (changes: SetupChanges | null): boolean =>
  fieldsOf(changes ?? {}).some(field => ADDRESSES.includes(field))

/** These fields open the host to everybody. */
const PORTS: Field[] = ['ports', 'hostPorts']

interface Sorted {
  /** To be saved at once. */
  own: Proposal
  /** What counts only when the user applies it. */
  suggested: SetupChanges | null
  /** The user has to set it. */
  left: Proposal
}

/** `request` is what the user has written, and empty when the application has asked. */
export function sortOut(proposal: Proposal, request: string, hasHeardProduct: boolean): Sorted {
  const isGuarded = (field: Field) => ADDRESSES.includes(field) || (hasHeardProduct && PORTS.includes(field))
  const isOwn = (field: Field) => !isGuarded(field) || isAskedFor(field, proposal[field], request)
  const fields = fieldsOf(proposal)
  const notOwn = fields.filter(field => !isOwn(field))
  const suggested = pick(
    proposal,
    notOwn.filter(field => ADDRESSES.includes(field)),
  ) as SetupChanges
  return {
    own: pick(proposal, fields.filter(isOwn)),
    suggested: Object.keys(suggested).length ? suggested : null,
    left: pick(
      proposal,
      notOwn.filter(field => PORTS.includes(field)),
    ),
  }
}

function isAskedFor(field: Field, value: unknown, request: string): boolean {
  if (field === 'proxied') return /\bprox(?:y|ied|ying)\b|cloudflare/i.test(request)
  if (Array.isArray(value) && value.length) {
    return value.every(item => partsOf(item).every(part => names(request, part)))
  }
  if (field === 'extraHosts') return /extra.?hosts?|add-host/i.test(request)
  if (PORTS.includes(field) && !value) return true
  return names(request, String(value))
}

/** "db:10.0.0.3" may be asked for as "db is 10.0.0.3". */
function partsOf(item: unknown): string[] {
  if (isObject(item)) return [String(item.container), String(item.host)]
  const text = String(item)
  const colon = text.indexOf(':')
  return colon < 0 ? [text] : [text.slice(0, colon), text.slice(colon + 1)]
}

/** As a whole: "example.com" isn't "shop.example.com". */
function names(request: string, value: string): boolean {
  const literal = value.trim().replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  return literal !== '' && new RegExp(`(?<![\\w.-])${literal}(?![\\w-]|\\.\\w)`, 'i').test(request)
}
