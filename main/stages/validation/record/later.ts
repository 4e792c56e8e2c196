// What the folders behind this one show on the same screen. They hand it in.

import type { Stage09Memory } from '../memory'
import type { ValidationFixView } from '../records'

interface Later {
  autoFix(r: Stage09Memory): ValidationFixView
}

const later: Later = {
  autoFix: () => ({ enabled: false, attempts: 0, max: 3, active: null, trail: [], question: null }),
}

export const showToo = (parts: Partial<Later>): void => void Object.assign(later, parts)

export const laterViews = (): Readonly<Later> => later
