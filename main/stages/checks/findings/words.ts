// How findings and outputs are counted, shortened and worded, the same in every check.

import { plural } from '../../../../common/amounts'
import { SEVERITIES } from '../../../../common/runs'
import type { NewFinding } from '../records'

export const rankOf = ({ severity }: Pick<NewFinding, 'severity'>): number => SEVERITIES.indexOf(severity)

/** "2 high, 1 low" */
export const countBySeverity = (findings: readonly Pick<NewFinding, 'severity'>[]): string =>
  SEVERITIES.map(severity => [findings.filter(each => each.severity === severity).length, severity] as const)
    .filter(([count]) => count > 0)
    .map(([count, severity]) => `${count} ${severity}`)
    .join(', ')

/** "1 minute", "60 minutes" */
export const minutesText = (ms: number): string => plural(Math.max(1, Math.round(ms / 60_000)), 'minute')

/** Where a program broke in itself: what it has to say stands above that. */
const STACK = /^\s+at \S/

/** The last lines that say something. */
export const tail = (text: string, lines = 12): string | null =>
  text
    .split('\n')
    .map(line => line.trimEnd())
    .filter(line => line && !STACK.test(line))
    .slice(-lines)
    .join('\n') || null

/** Once, whoever has said it again. */
export const distinct = <Said>(all: readonly Said[]): Said[] => [
  ...new Map(all.map(each => [JSON.stringify(each), each])).values(),
]
