// How much a feature matters. The most important first.

export const PRIORITIES = ['must', 'should', 'could', 'wont'] as const
export type Priority = (typeof PRIORITIES)[number]

export const PRIORITY_LABEL: Record<Priority, string> = {
  must: 'Must',
  should: 'Should',
  could: 'Could',
  wont: 'Won’t',
}
export const PRIORITY_LABELS = Object.values(PRIORITY_LABEL)

export type Effort = 'S' | 'M' | 'L' | 'XL'
