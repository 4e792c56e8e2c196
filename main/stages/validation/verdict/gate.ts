// Words why a run's results can't be approved yet.

import { plural } from '../../../../common/amounts'
import type { Waivers } from '../records'
import { openItems, type Results } from './waivers'

const MOST_IDS = 5

/** Empty: everything has passed, or the reviewer ignores what has failed. */
export function gateReasons({ waivers, ...results }: Results & { waivers: Waivers }): string[] {
  const { scenarios, requirements } = openItems(waivers, results)
  const ids = requirements.map(({ id }) => id)
  const failed = plural(scenarios.length, 'scenario')
  return [
    ...(ids.length ? [unverifiedReason(ids, results.requirements.length)] : []),
    ...(scenarios.length
      ? [`${failed} failed: fix the app, deploy it to test again, then re-run the validation.`]
      : []),
  ]
}

function unverifiedReason(ids: readonly string[], total: number): string {
  const list = ids.length <= MOST_IDS ? ` (${ids.join(', ')})` : ''
  return `${ids.length} of ${plural(total, 'requirement')} ${ids.length === 1 ? 'isn’t' : 'aren’t'} verified${list}.`
}
