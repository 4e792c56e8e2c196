// The feature list as the user has curated it: the agent's features, the user's edits on top, and what earlier iterations
// have shipped.

import type { BacklogItem } from '../../../session/records'
import type { DecidedFeature, Feature, FeatureDecision, ShippedFeature } from './records'

/** As it is kept in the log: an added feature has got its id. */
export type AcceptedDecision =
  | Exclude<FeatureDecision, { kind: 'add' }>
  | (Extract<FeatureDecision, { kind: 'add' }> & { featureId: string })

/** In the order in which they were made. They also hold for a list that was generated later. */
export function applyDecisions(
  base: readonly Feature[],
  decisions: readonly AcceptedDecision[],
): DecidedFeature[] {
  const rows = new Map<string, DecidedFeature>(
    base.map(feature => [
      feature.id,
      { ...feature, included: feature.priority !== 'wont', edited: false, added: false },
    ]),
  )
  for (const decision of decisions) {
    const id = decision.featureId
    const row = rows.get(id)
    if (decision.kind === 'add') {
      const included = row?.included ?? decision.fields.priority !== 'wont'
      rows.set(id, { edited: false, ...row, ...decision.fields, id, included, added: true })
    } else if (row) {
      if (decision.kind === 'include') rows.set(id, { ...row, included: decision.included })
      if (decision.kind === 'edit') {
        rows.set(id, { ...row, ...decision.fields, edited: row.edited || !row.added })
      }
      if (decision.kind === 'remove' && row.added) rows.delete(id)
    }
  }
  return [...rows.values()]
}

/** Ids that new features can't have. One that went back to the backlog may return under its own. */
export function reservedIds(
  shipped: readonly ShippedFeature[],
  backlog: readonly BacklogItem[],
): ReadonlySet<string> {
  const returning = new Set(
    backlog.flatMap(({ source }) => (source?.type === 'feature_selection' && source.id) || []),
  )
  return new Set(shipped.map(({ id }) => id).filter(id => !returning.has(id)))
}

/** The iteration that the list adds to a live product; null in the first release. */
export function deltaOf(iteration: number | null, shipped: readonly ShippedFeature[]): number | null {
  if (iteration !== null && iteration > 1) return iteration
  return shipped.length ? Math.max(1, ...shipped.map(feature => feature.iteration)) + 1 : null
}

/** What a commit says of the user's edits. */
export function describeDecisions(
  decisions: readonly AcceptedDecision[],
  rows: readonly DecidedFeature[],
): string[] {
  const nameOf = (id: string) => rows.find(row => row.id === id)?.name ?? id
  return decisions.map(decision => {
    if (decision.kind === 'add') return `add ${decision.fields.name}`
    const verb = decision.kind === 'include' && !decision.included ? 'exclude' : decision.kind
    return `${verb} ${nameOf(decision.featureId)}`
  })
}
