// What a release that failed or was cut off has changed and nobody has put back yet, and how that is done by hand.

import { hostLabel } from '../../../connectors/ssh/host'
import { shellQuoted } from '../../../core/process'
import type { Change } from '../../../deploy/way-back/records'
import type { Stage10Memory } from '../memory'
import { leftHalfWay } from '../record/deployments'
import { phaseOf } from '../record/phase'
import { calledOf } from '../record/versions'
import type { Leftover, ReleaseEntry } from '../records'

interface Place {
  /** That was to go out. */
  version: string
  host: string
  /** The live version has the stored data for itself. */
  alone: boolean
}

type Words = {
  [Kind in Change['kind']]: (change: Extract<Change, { kind: Kind }>, place: Place) => Leftover
}

const WORDS: Words = {
  container: ({ name }, { host, alone }) => ({
    text: `The version before was stopped (${name}).`,
    // Two at once could ruin the data.
    byHand: `Start its container on ${host}${alone ? ', but only once no migrations run there any more' : ''}:`,
    command: `docker start ${shellQuoted(name)}`,
  }),
  started: ({ name }, { version, host }) => ({
    text: `${version} works on, on the same data (${name}).`,
    byHand: `Stop its container on ${host}:`,
    command: `docker stop ${shellQuoted(name)}`,
  }),
  stack: ({ name }, { host }) => ({
    text: `The services of ${name} run as the new version needs them.`,
    byHand: `Start them on ${host} as they were before.`,
    command: null,
  }),
  proxy: ({ name, before }, { version }) => ({
    text: `${name} was pointed at ${version}.`,
    byHand: before
      ? `In Nginx Proxy Manager, forward ${name} to ${before.forwardHost}, port ${before.forwardPort}.`
      : `In Nginx Proxy Manager, disable the proxy host of ${name}.`,
    command: null,
  }),
  dns: ({ name, before, now }) => ({
    text: `The DNS record of ${name} was pointed at ${now.content}.`,
    byHand: before
      ? `In Cloudflare, make it ${before.type} ${name} → ${before.content}${before.proxied ? ', proxied' : ''}.`
      : 'In Cloudflare, delete it if nothing else needs it.',
    command: null,
  }),
  alias: ({ name, before }, { version }) => ({
    text: `${name} was pointed at ${version}.`,
    byHand: before
      ? `On Vercel, assign ${name} to the deployment ${before}.`
      : `On Vercel, take ${name} off the deployment.`,
    command: null,
  }),
}

/** By somebody who couldn't tell: a member who was taken out of the workspace in the middle of it, or a person on the host. */
function isSeenUndone(
  { live, host }: Stage10Memory,
  { plan }: ReleaseEntry,
  { kind, name }: Change,
): boolean {
  if (!live?.runningContainers || !host || hostLabel(host) !== plan.host) return false
  if (kind === 'container') return live.runningContainers.includes(name)
  return kind === 'started' && !live.runningContainers.includes(name)
}

/** The newest release's: whoever releases next puts an earlier one in order first. */
export function leftoversOf(record: Stage10Memory): Leftover[] {
  const newest = leftHalfWay(record)
  const entry = newest && record.entries[newest.id]
  if (!entry) return []
  // Whoever works on the release, here or elsewhere, still needs what it has changed.
  if (newest.result === 'in_progress' && phaseOf(record) === 'running') return []
  const { host, alone = false } = entry.plan
  const place = {
    version: calledOf(record, newest),
    host: record.host ? hostLabel(record.host) : host,
    alone,
  }
  // Of several changes of one thing, the first knows what was there.
  const first = new Map(
    entry.plan.changes
      .filter(change => !isSeenUndone(record, entry, change))
      .toReversed()
      .map(change => [`${change.kind} ${change.name}`, change]),
  )
  return [...first.values()]
    .toReversed()
    .map(change => (WORDS[change.kind] as (change: Change, place: Place) => Leftover)(change, place))
}
