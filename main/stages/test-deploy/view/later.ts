// What the folders behind this one show on the same screen. They hand it in.

import type { Stage08Memory } from '../memory'
import type { AutoFixView, DeployChatView } from '../records'

interface Later {
  agent(r: Stage08Memory): DeployChatView
  autoFix(r: Stage08Memory): AutoFixView
}

const later: Later = {
  agent: () => ({ messages: [], working: null, undeployed: null }),
  autoFix: () => ({ enabled: false, attempts: 0, max: 3, active: null, trail: [] }),
}

export const showToo = (parts: Partial<Later>): void => void Object.assign(later, parts)

export const laterViews = (): Readonly<Later> => later
