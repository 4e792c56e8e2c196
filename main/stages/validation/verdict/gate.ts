// Why a validation can't be approved yet.

import type { Run } from '../../../session/records'
import { plural } from '../../common/text'
import type { Waivers } from '../records'
import { openItems, type Results } from './waivers'

const MOST_IDS = 5

/** Empty: it can. `run` is the newest. */
export function gateReasons(run: Pick<Run, 'status'> | null, results: Results, waivers: Waivers): string[] {
  const isOver = run && run.status !== 'canceled' && run.status !== 'failed'
  // What shows nothing isn't approved either.
  if (!isOver || !results.requirements.length) return ['Run the validation first.']
  if (run.status === 'queued' || run.status === 'running') return ['The validation is still running.']
  const { scenarios, requirements } = openItems(waivers, results)
  const ids = requirements.map(({ id }) => id)
  return [
    ...(ids.length ? [unverifiedReason(ids, results.requirements.length)] : []),
    ...(scenarios.length
      ? [
          `${plural(scenarios.length, 'scenario')} failed: fix the app, deploy it to test again, then re-run the validation.`,
        ]
      : []),
  ]
}

function unverifiedReason(ids: readonly string[], all: number): string {
  const which = ids.length <= MOST_IDS ? ` (${ids.join(', ')})` : ''
  return `${ids.length} of ${plural(all, 'requirement')} ${ids.length === 1 ? 'isn’t' : 'aren’t'} verified${which}.`
}
