// Looks at what visitors see. They take their time, and what was seen may be older than what has been deployed meanwhile.

import { within } from '../../../core/time-limit'
import type { Deployment } from '../../../deploy/records'

interface Seeing<Live> {
  /** The newest first. */
  deployments: readonly Deployment[]
  live: Live | null
}

/** A deployment or a way back that began or ended during a look. */
export const lastChange = ({ deployments: [newest] }: Pick<Seeing<unknown>, 'deployments'>): string =>
  newest ? `${newest.id} ${newest.result}` : ''

/** For a record that is read anew: what was seen before the newest deployment ended says nothing about what it has brought. */
export const stillSeen = <Live>(old: Seeing<Live>, now: Pick<Seeing<Live>, 'deployments'>): Live | null =>
  now.deployments[0]?.result === 'in_progress' || lastChange(old) === lastChange(now) ? old.live : null

/** For a screen, which has to go on without them. */
const ASK_MS = 4000

/** `ask` gives null when it can't be told, or throws. */
export function looks<Live, R extends Seeing<Live>>(
  ask: (record: R, signal: AbortSignal) => Promise<Live | null>,
) {
  /** By record: how often it was looked, and which of these looks was the last to find something out. */
  const turns = new WeakMap<R, { begun: number; newest: number; found: Live | null; change: string }>()
  const underWay = new WeakMap<R, Promise<Live | null>>()

  async function lookInTurn(record: R, limitMs: number): Promise<Live | null> {
    const all = turns.get(record) ?? { begun: 0, newest: 0, found: null, change: '' }
    turns.set(record, all)
    const turn = ++all.begun
    const before = lastChange(record)
    const found = await ask(record, within(limitMs)).catch(() => null)
    const change = lastChange(record)
    // The address may have been moved since: who has looked later, and seen something, knows better.
    if (all.newest > turn && all.change === change) return all.found
    if (change !== before) return record.live
    if (found) {
      all.newest = turn
      all.found = found
      all.change = change
    }
    return found
  }

  return {
    /** Null: it can't be told, or nothing has been deployed yet. Never throws. */
    readLive(record: R, limitMs = ASK_MS): Promise<Live | null> {
      const looking = lookInTurn(record, limitMs).finally(() => {
        if (underWay.get(record) === looking) underWay.delete(record)
      })
      underWay.set(record, looking)
      return looking
    },
    /** Whether somebody is looking right now. */
    isLooking: (record: R): boolean => underWay.has(record),
    underWay: (record: R) => underWay.get(record),
  }
}
