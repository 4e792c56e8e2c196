/** How features are ordered, worded and counted. */

import type { Effort } from '../../../../common/features'
import { PRIORITIES } from '../../../../common/features'
import type { DecidedFeature, ShippedFeature } from '../../../../main/stages/definition/features/records'

export const EFFORTS: Effort[] = ['S', 'M', 'L', 'XL']

/** The most important first, then the earliest phase; what has none comes last. Else the order stays. */
export const byPriority = (rows: readonly DecidedFeature[]) =>
  rows.toSorted(
    (a, b) =>
      PRIORITIES.indexOf(a.priority) - PRIORITIES.indexOf(b.priority) ||
      (a.phase ?? Infinity) - (b.phase ?? Infinity) ||
      0,
  )

type Named = Pick<DecidedFeature | ShippedFeature, 'id' | 'name'>

/** A dependency is a feature, by its id, or something outside, by its name. */
export const dependencyNames = ({ dependsOn }: Pick<DecidedFeature, 'dependsOn'>, rows: readonly Named[]) =>
  dependsOn.map(id => rows.find(row => row.id === id)?.name ?? id)

export const countIncluded = (rows: readonly DecidedFeature[]) =>
  rows.filter(({ included }) => included).length
