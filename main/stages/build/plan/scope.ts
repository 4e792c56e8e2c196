// The features that are to be planned, as the approved features document lists them.

import { effortOf } from '../../common/text'
import { parseProductFeatures } from '../../definition'
import type { Effort, ScopeFeature } from './records'

const ROW = /^\|\s*\d+\s*\|(.*)\|\s*$/
const EFFORT_COLUMN = 3

export function parseScope(text: string): ScopeFeature[] {
  const lines = text.split('\n')
  const efforts = new Map([...fromTable(lines), ...fromBlocks(lines)])
  return parseProductFeatures(text).map(feature => ({
    ...feature,
    effort: efforts.get(feature.name) ?? null,
  }))
}

const plain = (text: string) => text.replaceAll('\\|', '|').trim()

function fromBlocks(lines: readonly string[]): [string, Effort][] {
  let name: string | null = null
  return lines.flatMap((line): [string, Effort][] => {
    const heading = /^(#{1,4})\s+(.*)/.exec(line)
    if (heading) name = heading[1] === '####' ? plain(heading[2]!) : null
    const effort = effortOf(/^- \*\*Effort:\*\*\s*(\S+)/.exec(line)?.[1])
    return name && effort ? [[name, effort]] : []
  })
}

const fromTable = (lines: readonly string[]): [string, Effort][] =>
  lines.flatMap((line): [string, Effort][] => {
    const cells = ROW.exec(line)?.[1]?.split(/(?<!\\)\|/) ?? []
    const effort = effortOf(cells[EFFORT_COLUMN])
    return effort ? [[plain(cells[0]!), effort]] : []
  })
