// Somebody may upload a features document of their own. The plan is made from that, so the list has to follow it: else what is
// ticked there would count as chosen, and later as live.

import { idOf, uniqueId } from '../../common/text'
import { cleanDecision } from './fields'
import type { AcceptedDecision } from './list'
import { parseProductFeatures } from './product-features'
import type { DecidedFeature, FeatureFields } from './records'

/**
 * The edits after which the list has in scope what the document has. `takenIds` are those of features that earlier iterations
 * have built. A text without any features decides nothing.
 */
export function decisionsIn(
  document: string,
  rows: readonly DecidedFeature[],
  takenIds: readonly string[],
): AcceptedDecision[] {
  const inScope = parseProductFeatures(document).flatMap(feature => fieldsOf(feature) ?? [])
  if (!inScope.length) return []

  const ids = new Set([...takenIds, ...rows.map(({ id }) => id)])
  const keptIds = new Set<string>()
  const decisions = inScope.flatMap((fields): AcceptedDecision[] => {
    const namesakes = rows.filter(({ name }) => name === fields.name)
    const row = namesakes.find(({ included }) => included) ?? namesakes[0]
    const featureId = row?.id ?? uniqueId(idOf(fields.name), ids)
    ids.add(featureId)
    keptIds.add(featureId)

    const include = { kind: 'include', featureId, included: true } as const
    if (!row) return [{ kind: 'add', featureId, fields }, include]
    const { description } = fields
    return [
      ...(row.included ? [] : [include]),
      // The document's table has no descriptions.
      ...(description && description !== row.description
        ? [{ kind: 'edit', featureId, fields: { description } } as const]
        : []),
    ]
  })
  const leftOut = rows.filter(({ id, included }) => included && !keptIds.has(id))
  return [
    ...decisions,
    ...leftOut.map(({ id }) => ({ kind: 'include', featureId: id, included: false }) as const),
  ]
}

/** Null: it has no name. */
function fieldsOf({
  name,
  description,
  priority,
}: ReturnType<typeof parseProductFeatures>[number]): FeatureFields | null {
  const named = { name, description: description ?? '' }
  // People may write any word where the priority stands.
  const decision =
    cleanDecision({ kind: 'add', fields: { ...named, priority } }) ??
    cleanDecision({ kind: 'add', fields: named })
  return decision?.kind === 'add' ? decision.fields : null
}
