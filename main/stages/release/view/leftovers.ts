// Tells what a failed or interrupted release has changed and nobody has put back yet, and how people can do that by hand.

import { hostLabel } from '../../../connectors/ssh/host'
import { shellQuoted } from '../../../core/process'
import type { Change } from '../../../deploy/way-back/records'
import type { Stage10Memory } from '../memory'
import { leftHalfWay } from '../record/deployments'
import { phaseOf } from '../record/phase'
import { calledOf } from '../record/versions'
import type { Leftover, ReleaseEntry } from '../records'

interface Place {
  /** The version that was to go out. */
  version: string
  host: string
  /** The live version's data can't be used by two versions at once, so it was stopped for the release. */
  alone: boolean
}

type Words = {
  [Kind in Change['kind']]: (change: Extract<Change, { kind: Kind }>, place: Place) => Leftover
}

const WORDS: Words = {
  container: ({ name }, { host, alone }) => ({
    text: `The version before was stopped (${name}).`,
    // Migrations and the live version at once could ruin the data.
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

/**
 * Whether the host shows that a change was put back, although nobody has written that down. A person on the host may have done it, or a
 * member who was taken out of the workspace meanwhile.
 */
function isSeenUndone(
  { live, host }: Stage10Memory,
  { plan }: ReleaseEntry,
  { kind, name }: Change,
): boolean {
  if (!live?.runningContainers || !host || hostLabel(host) !== plan.host) return false
  if (kind === 'container') return live.runningContainers.includes(name)
  return kind === 'started' && !live.runningContainers.includes(name)
}

/** Only the newest release is looked at: what an earlier one has left was put in order before the next began. */
export function leftoversOf(record: Stage10Memory): Leftover[] {
  const newest = leftHalfWay(record)
  const entry = newest && record.entries[newest.id]
  if (!entry) return []
  // While somebody works on the release, its changes are still needed.
  if (newest.result === 'in_progress' && phaseOf(record) === 'running') return []
  const { host, alone = false } = entry.plan
  const place = {
    version: calledOf(record, newest),
    host: record.host ? hostLabel(record.host) : host,
    alone,
  }

  // If one thing was changed several times, only the first change knows what was there before. The map keeps the last of equal keys, so it
  // begins with the newest change.
  const firstChanges = new Map(
    entry.plan.changes
      .filter(change => !isSeenUndone(record, entry, change))
      .toReversed()
      .map(change => [`${change.kind} ${change.name}`, change]),
  )
  return [...firstChanges.values()]
    .toReversed()
    .map(change => (WORDS[change.kind] as (change: Change, place: Place) => Leftover)(change, place))
}
