/** In which order and under which headings the tools are listed. */
import { STAGE_KINDS, usualStage } from '../../../common/stage-kinds'
import { TOOL_HEADINGS, TOOLS, type Tool } from '../../../common/tools'

const PLACES = Object.entries<Tool>(TOOLS).map(
  ([
    id,
    {
      group: [heading, place],
    },
  ]) => ({ id, heading, place }),
)

export const TOOL_GROUPS: readonly { label: string; tools: readonly string[] }[] = TOOL_HEADINGS.map(
  label => ({
    label,
    tools: PLACES.filter(({ heading }) => heading === label)
      .toSorted((a, b) => a.place - b.place)
      .map(({ id }) => id),
  }),
)

/** The tools of the standard pipeline come first, all others after them, both in the order of the catalog. */
const STANDARD_TOOLS = new Set<string>(STAGE_KINDS.flatMap(kind => usualStage(kind).tools))
const TOOL_IDS = Object.keys(TOOLS)
const IDS_AS_LISTED = [
  ...TOOL_IDS.filter(id => STANDARD_TOOLS.has(id)),
  ...TOOL_IDS.filter(id => !STANDARD_TOOLS.has(id)),
]

export const orderRows = <T extends { toolId: string }>(rows: readonly T[]): T[] =>
  rows.toSorted((a, b) => IDS_AS_LISTED.indexOf(a.toolId) - IDS_AS_LISTED.indexOf(b.toolId))
