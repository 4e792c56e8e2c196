// Looks at what visitors see at the environment's address. A look takes a while. When something was deployed meanwhile,
// what was seen is out of date.

import { within } from '../../../core/time-limit'
import type { Deployment } from '../../../deploy/records'

interface LiveRecord<Live> {
  /** The newest comes first. */
  deployments: readonly Deployment[]
  /** What was last seen at the address. */
  live: Live | null
}

/** Text that changes when a deployment or a rollback begins or ends. */
export const lastChange = ({ deployments: [newest] }: Pick<LiveRecord<unknown>, 'deployments'>): string =>
  newest ? `${newest.id} ${newest.result}` : ''

/**
 * What a record that is read again keeps of what was seen. Null: the newest deployment has ended since, and may have
 * changed what visitors see.
 */
export const stillSeen = <Live>(
  old: LiveRecord<Live>,
  now: Pick<LiveRecord<Live>, 'deployments'>,
): Live | null =>
  now.deployments[0]?.result === 'in_progress' || lastChange(old) === lastChange(now) ? old.live : null

/** A screen doesn't wait longer for a look. */
const ASK_MS = 4000

/** `ask` looks at the address. It answers null or throws when nothing can be told. */
export function liveLooks<Live, R extends LiveRecord<Live>>(
  ask: (record: R, signal: AbortSignal) => Promise<Live | null>,
) {
  interface Looks {
    /** How many looks have begun. */
    count: number
    /** The number of the newest look that has seen something, what that was, and the `lastChange` at that time. */
    newest: number
    found: Live | null
    change: string
  }
  const looksOf = new WeakMap<R, Looks>()
  const underWay = new WeakMap<R, Promise<Live | null>>()

  async function lookOnce(record: R, limitMs: number): Promise<Live | null> {
    const looks = looksOf.get(record) ?? { count: 0, newest: 0, found: null, change: '' }
    looksOf.set(record, looks)
    looks.count++
    const number = looks.count
    const changeBefore = lastChange(record)
    const found = await ask(record, within(limitMs)).catch(() => null)
    const change = lastChange(record)

    // A later look that was faster and has seen something knows better.
    if (looks.newest > number && looks.change === change) return looks.found
    // Something was deployed during the look, so nobody knows which of the two was seen.
    if (change !== changeBefore) return record.live
    if (found) {
      looks.newest = number
      looks.found = found
      looks.change = change
    }
    return found
  }

  return {
    /** Looks now. Never throws. Null: nothing can be told, or nothing has been deployed yet. */
    readLive(record: R, limitMs = ASK_MS): Promise<Live | null> {
      const looking = lookOnce(record, limitMs).finally(() => {
        if (underWay.get(record) === looking) underWay.delete(record)
      })
      underWay.set(record, looking)
      return looking
    },
    isLooking: (record: R): boolean => underWay.has(record),
    /** The look that is under way, if there is one. */
    underWay: (record: R) => underWay.get(record),
  }
}
