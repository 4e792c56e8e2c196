/** In which order and under which headings the tools are listed. */
import { STAGE_KINDS, usualStage } from '../../../common/stage-kinds'
import { TOOL_HEADINGS, TOOLS, type Tool } from '../../../common/tools'

const RECORDS = Object.entries<Tool>(TOOLS)

export const TOOL_GROUPS: readonly { label: string; tools: readonly string[] }[] = TOOL_HEADINGS.map(
  label => ({
    label,
    tools: RECORDS.filter(([, { group }]) => group[0] === label)
      .toSorted(([, a], [, b]) => a.group[1] - b.group[1])
      .map(([id]) => id),
  }),
)

/** The tools of the standard pipeline come first, all others after them, both in the order of the catalog. */
const STANDARD = new Set<string>(STAGE_KINDS.flatMap(kind => usualStage(kind).tools))
const IDS = Object.keys(TOOLS)
const LISTING = [...IDS.filter(id => STANDARD.has(id)), ...IDS.filter(id => !STANDARD.has(id))]

export const orderRows = <T extends { toolId: string }>(rows: readonly T[]): T[] =>
  rows.toSorted((a, b) => LISTING.indexOf(a.toolId) - LISTING.indexOf(b.toolId))
