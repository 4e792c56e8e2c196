/** Sorts and counts features, and finds the names of those that one depends on. */

import type { Effort } from '../../../../common/features'
import { PRIORITIES } from '../../../../common/features'
import type { DecidedFeature, ShippedFeature } from '../../../../main/stages/definition/features/records'

export const EFFORTS: Effort[] = ['S', 'M', 'L', 'XL']

/** The most important first, and of equal ones the earliest phase. Features without a phase come last. */
export const byPriority = (rows: readonly DecidedFeature[]) =>
  rows.toSorted(
    (a, b) =>
      PRIORITIES.indexOf(a.priority) - PRIORITIES.indexOf(b.priority) ||
      (a.phase ?? Infinity) - (b.phase ?? Infinity) ||
      // Two features without a phase: Infinity minus Infinity is NaN.
      0,
  )

type Named = Pick<DecidedFeature | ShippedFeature, 'id' | 'name'>

/** `dependsOn` holds ids of features, and names of what lies outside the product. */
export const dependencyNames = ({ dependsOn }: Pick<DecidedFeature, 'dependsOn'>, rows: readonly Named[]) =>
  dependsOn.map(id => rows.find(row => row.id === id)?.name ?? id)

export const countIncluded = (rows: readonly DecidedFeature[]) =>
  rows.filter(({ included }) => included).length
