// Reads the features that are to be planned out of the approved features document.

import { effortOf } from '../../common/text'
import { parseProductFeatures } from '../../definition'
import type { Effort, ScopeFeature } from './records'

/** "| 3 | Cart | Must | 1 | M | — |": a row of the document's table of features, with priority, phase and effort behind the name. */
const ROW = /^\|\s*\d+\s*\|(.*)\|\s*$/

/** The index of the effort among the cells behind the number: the name has 0. */
const EFFORT_COLUMN = 3

export function parseScope(text: string): ScopeFeature[] {
  const lines = text.split('\n')
  const efforts = new Map([...effortsInTable(lines), ...effortsInSections(lines)])
  return parseProductFeatures(text).map(feature => ({
    ...feature,
    effort: efforts.get(feature.name) ?? null,
  }))
}

const plain = (text: string) => text.replaceAll('\\|', '|').trim()

/** Each feature may also have a section of its own, with a line "- **Effort:** M". */
function effortsInSections(lines: readonly string[]): [string, Effort][] {
  /** The feature whose section the line is in. Null: it is in none, as under "### Phase 1". */
  let name: string | null = null
  return lines.flatMap((line): [string, Effort][] => {
    const heading = /^(#{1,4})\s+(.*)/.exec(line)
    if (heading) name = heading[1] === '####' ? plain(heading[2]!) : null
    const effort = effortOf(/^- \*\*Effort:\*\*\s*(\S+)/.exec(line)?.[1])
    return name && effort ? [[name, effort]] : []
  })
}

const effortsInTable = (lines: readonly string[]): [string, Effort][] =>
  lines.flatMap((line): [string, Effort][] => {
    const cells = ROW.exec(line)?.[1]?.split(/(?<!\\)\|/) ?? []
    const effort = effortOf(cells[EFFORT_COLUMN])
    return effort ? [[plain(cells[0]!), effort]] : []
  })
