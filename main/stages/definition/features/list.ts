// Rules of the feature list: how the user's edits change what the agent has written, and what earlier iterations mean
// for it.

import type { BacklogItem } from '../../../session/records'
import type { DecidedFeature, Feature, FeatureDecision, ShippedFeature } from './records'

/** An edit as the log keeps it. A feature that the user has added has got its id by then. */
export type AcceptedDecision =
  | Exclude<FeatureDecision, { kind: 'add' }>
  | (Extract<FeatureDecision, { kind: 'add' }> & { featureId: string })

/**
 * Applies the user's edits to the agent's list, oldest first. When an agent writes a new list, the earlier edits are
 * applied to that one as well.
 */
export function applyDecisions(
  agentFeatures: readonly Feature[],
  decisions: readonly AcceptedDecision[],
): DecidedFeature[] {
  const features = new Map<string, DecidedFeature>()
  for (const feature of agentFeatures) {
    const included = feature.priority !== 'wont'
    features.set(feature.id, { ...feature, included, edited: false, added: false })
  }

  for (const decision of decisions) {
    const id = decision.featureId
    const feature = features.get(id)
    if (decision.kind === 'add') {
      // The agent may have taken the user's feature over into its new list.
      const included = feature?.included ?? decision.fields.priority !== 'wont'
      features.set(id, { edited: false, ...feature, ...decision.fields, id, included, added: true })
      continue
    }

    // The newest list may lack a feature that was edited in an older one.
    if (!feature) continue
    if (decision.kind === 'include') {
      features.set(id, { ...feature, included: decision.included })
    } else if (decision.kind === 'edit') {
      const edited = feature.edited || !feature.added
      features.set(id, { ...feature, ...decision.fields, edited })
    } else if (decision.kind === 'remove' && feature.added) {
      features.delete(id)
    }
  }
  return [...features.values()]
}

/**
 * Ids that new features can't have: those of shipped ones. A feature that went back to the backlog may return under its
 * id.
 */
export function reservedIds(
  shipped: readonly ShippedFeature[],
  backlog: readonly BacklogItem[],
): ReadonlySet<string> {
  const returning = new Set(
    backlog.flatMap(({ source }) => (source?.type === 'feature_selection' && source.id) || []),
  )
  return new Set(shipped.map(({ id }) => id).filter(id => !returning.has(id)))
}

/** The number of the iteration, when the list adds to what earlier ones have made. Null: this is the first. */
export function deltaOf(iteration: number | null, shipped: readonly ShippedFeature[]): number | null {
  if (iteration !== null && iteration > 1) return iteration
  return shipped.length ? Math.max(1, ...shipped.map(feature => feature.iteration)) + 1 : null
}

/** A few words about each edit, for the commit message: "exclude Refunds" */
export function describeDecisions(
  decisions: readonly AcceptedDecision[],
  features: readonly DecidedFeature[],
): string[] {
  const nameOf = (id: string) => features.find(feature => feature.id === id)?.name ?? id
  return decisions.map(decision => {
    if (decision.kind === 'add') return `add ${decision.fields.name}`
    const verb = decision.kind === 'include' && !decision.included ? 'exclude' : decision.kind
    return `${verb} ${nameOf(decision.featureId)}`
  })
}
