// Reads which changes of the setup an agent proposes, and decides which of them are made at once. The agent has read texts of
// strangers, so it can't change an address by itself: the user must have named the address in the request, or has to apply the
// change.

import { SETUP_FIELDS } from '../../../../common/deploy-setup'
import type { SetupInput, SetupView } from '../../common/deploying/setup/records'
import { textOf } from '../../common/json-answer'
import { isObject } from '../../common/text'
import { LONGEST_PLACE, setupChanges } from '../diagnosis/answer'
import type { SetupChangeRow, SetupChanges } from '../records'

export type Proposal = Pick<SetupInput, keyof typeof SETUP_FIELDS>
type Field = keyof Proposal

const FIELDS = Object.keys(SETUP_FIELDS) as Field[]

/** Whether the agent leaves the ports to the application. The setup has an empty text for that. */
const isAutomatic = (value: unknown): boolean =>
  typeof value === 'string' && /^auto(?:matic)?$/i.test(value.trim())

/** Reads a proposal out of the agent's JSON. Fields without the right form are left out. */
export function proposalIn(answer: unknown): Proposal {
  if (!isObject(answer)) return {}
  const proposal: Proposal = { ...setupChanges(answer) }
  for (const field of ['composeFile', 'composeService'] as const) {
    const place = textOf(answer[field], LONGEST_PLACE)
    if (place) proposal[field] = place
  }
  if (Array.isArray(answer.ports)) {
    const rows = answer.ports
      .filter(isObject)
      .map(({ container, host }) => ({ container: Number(container), host: Number(host) }))
      .filter(({ container, host }) => Number.isInteger(container) && Number.isInteger(host))
    if (rows.length) proposal.ports = rows.slice(0, 10)
  } else if (isAutomatic(answer.ports)) {
    proposal.ports = ''
  } else if (isAutomatic(answer.hostPorts)) {
    proposal.hostPorts = ''
  } else if (
    Array.isArray(answer.hostPorts) &&
    answer.hostPorts.length === 2 &&
    answer.hostPorts.every(Number.isInteger)
  ) {
    proposal.hostPorts = answer.hostPorts
  }
  return proposal
}

/** What the proposal would change in the setup, a row for each field. Equal values are left out. */
export function changesOf(proposal: Proposal, setup: SetupView | null): SetupChangeRow[] {
  const currentValues: Record<string, unknown> = { ...setup, dockerfile: setup?.dockerfile ?? 'Dockerfile' }
  return fieldsOf(proposal)
    .map(field => ({
      field: SETUP_FIELDS[field].label,
      before: shown(currentValues[field]),
      after: shown(proposal[field]),
    }))
    .filter(({ before, after }) => before !== after)
}

const fieldsOf = (proposal: Proposal): Field[] => FIELDS.filter(field => Object.hasOwn(proposal, field))

const pick = (proposal: Proposal, fields: readonly Field[]): Proposal =>
  Object.fromEntries(fields.map(field => [field, proposal[field]]))

/** A value of the setup as people read it: "on", "8080→3000", or "—" when it is empty. */
export function shown(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'on' : 'off'
  if (!Array.isArray(value)) return String(value ?? '') || '—'
  const items = value.map(item => (isObject(item) ? `${item.container}→${item.host}` : String(item)))
  return items.join(', ') || '—'
}

/** Whether the image has to be built again: the build uses these fields. */
export const needsBuild = ({ dockerfile, composeFile, composeService }: Proposal): boolean =>
  [dockerfile, composeFile, composeService].some(value => value !== undefined)

// ── Whose wish it is ─────────────────────────────────────────────────────────────────────────────────────────────

/** Fields that decide where the product is reached, and what it reaches itself. */
const ADDRESSES: Field[] = ['hostname', 'forwardHost', 'dnsTarget', 'proxied', 'extraHosts']

export const movesAddress = (changes: SetupChanges | null): boolean =>
  fieldsOf(changes ?? {}).some(field => ADDRESSES.includes(field))

/** Fields that open ports of the host to everybody. */
const PORTS: Field[] = ['ports', 'hostPorts']

interface SortedProposal {
  /** Saved at once. */
  accepted: Proposal
  /** Counts only when the user applies it. */
  suggested: SetupChanges | null
  /** Ports that the user has to set in the setup's dialog. */
  portsForUser: Proposal
}

/**
 * `request` is what the user has written. It is empty when the application itself has asked. `seesProductOutput`: the agent reads what
 * the product prints. Strangers can get words into that, so ports are guarded as well then.
 */
export function sortProposal(
  proposal: Proposal,
  request: string,
  seesProductOutput: boolean,
): SortedProposal {
  const isGuarded = (field: Field) =>
    ADDRESSES.includes(field) || (seesProductOutput && PORTS.includes(field))
  const isAccepted = (field: Field) => !isGuarded(field) || isAskedFor(field, proposal[field], request)
  const fields = fieldsOf(proposal)
  const notAccepted = fields.filter(field => !isAccepted(field))
  const suggested = pick(
    proposal,
    notAccepted.filter(field => ADDRESSES.includes(field)),
  ) as SetupChanges
  return {
    accepted: pick(proposal, fields.filter(isAccepted)),
    suggested: Object.keys(suggested).length ? suggested : null,
    portsForUser: pick(
      proposal,
      notAccepted.filter(field => PORTS.includes(field)),
    ),
  }
}

/**
 * Whether the user has named the new value in the request. For `proxied`, and to empty `extraHosts`, naming the field is enough. Ports that
 * are chosen automatically needn't be asked for.
 */
function isAskedFor(field: Field, value: unknown, request: string): boolean {
  if (field === 'proxied') return /\bprox(?:y|ied|ying)\b|cloudflare/i.test(request)
  if (Array.isArray(value) && value.length) {
    return value.every(item => partsOf(item).every(part => isNamedIn(request, part)))
  }
  if (field === 'extraHosts') return /extra.?hosts?|add-host/i.test(request)
  if (PORTS.includes(field) && !value) return true
  return isNamedIn(request, String(value))
}

/** The parts of a value that must each stand in the request. "db:10.0.0.3" may be asked for as "db is 10.0.0.3". */
function partsOf(item: unknown): string[] {
  if (isObject(item)) return [String(item.container), String(item.host)]
  const text = String(item)
  const colon = text.indexOf(':')
  return colon < 0 ? [text] : [text.slice(0, colon), text.slice(colon + 1)]
}

/** Whether the request has the value as a whole word: "shop.example.com" doesn't name "example.com". */
function isNamedIn(request: string, value: string): boolean {
  const literal = value.trim().replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  return literal !== '' && new RegExp(`(?<![\\w.-])${literal}(?![\\w-]|\\.\\w)`, 'i').test(request)
}
