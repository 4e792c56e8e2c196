// Reads what people ask of the designer from the unchecked input that a screen or another program has sent.

import { givenText } from '../../../../common/json'
import { isObject } from '../../common/text'
import { coverage, listedIn, type Stage04Memory } from './memory'
import type { ScreenScope } from './records'

/** In characters. */
const LONGEST = { feedback: 4000, name: 80, purpose: 200 }

/** Those of the ids in `value` that belong to one of the items. */
const knownIdsIn = (value: unknown, items: readonly { id: string }[]): string[] => {
  const ids = new Set(items.map(({ id }) => id))
  return Array.isArray(value) ? [...new Set(value)].filter(id => ids.has(id)) : []
}

/** Null: the request can't be read, or leaves nothing to do. */
export function cleanScope(raw: unknown, record: Stage04Memory): ScreenScope | null {
  if (!isObject(raw)) return null
  const feedback = givenText(raw.feedback, LONGEST.feedback)
  switch (raw.kind) {
    case 'all':
      return { kind: 'all', feedback: feedback || null }
    case 'screens': {
      const screens = record.inventory ? listedIn(record.inventory).screens : []
      const screenIds = knownIdsIn(raw.screenIds, screens)
      return screenIds.length && feedback ? { kind: 'screens', screenIds, feedback } : null
    }
    case 'add': {
      const name = givenText(raw.name, LONGEST.name)
      const features = knownIdsIn(raw.features, record.features)
      return name ? { kind: 'add', name, purpose: givenText(raw.purpose, LONGEST.purpose), features } : null
    }
    case 'gaps':
      return coverage(record).gaps.length ? { kind: 'gaps' } : null
    default:
      return null
  }
}
