// Words the events of stage 04 as lines of the log that its screen shows, and says what a request was for.

import { plural } from '../../../../common/amounts'
import { FILE_TOOLS } from '../../../agents'
import type { LogEvent } from '../../common/log'
import { feedbackLine, info, type LinesOf } from '../story'
import type { DesignScope, DesignSource, DesignTool, ShownScreen } from './records'

/**
 * Anything but 'figma', undefined included, reads as Pen.dev, so an inventory without a source is
 * worded as Pen.dev's.
 */
export const toolName = (tool: DesignTool | undefined): string => (tool === 'figma' ? 'Figma' : 'Pen.dev')

/**
 * Null for 'add', 'gaps' and 'import', so their command line is followed by whatever
 * `feedbackLine` makes of null.
 */
export const feedbackOf = (scope: DesignScope): string | null =>
  scope.kind === 'all' || scope.kind === 'screens' ? scope.feedback : null

/** What is designed: "the missing flows" */
export function scopeLabel(scope: DesignScope): string {
  switch (scope.kind) {
    // Empty feedback counts as none and gives the label of a first design.
    case 'all':
      return scope.feedback ? 'rework of every screen' : 'the whole screen flow'
    case 'screens':
      return plural(scope.screenIds.length, 'screen')
    case 'add':
      return `new screen “${scope.name}”`
    case 'gaps':
      return 'the missing flows'
    case 'import':
      return `the design from ${toolName(scope.source.toolId)}`
  }
}

/** `source`: where the design comes from, when it wasn't drawn here. */
export const linesOf =
  (source: DesignSource | null): LinesOf =>
  event => {
    if (event.type === 'inputs') return commandLines(event.scope as DesignScope)
    if (event.type === 'inventory') return [info(countsLine(event, source?.toolId))]
    // Types without a wording here add no line, so a new kind of event stays out of this log until
    // it gets a branch above.
    if (event.type !== 'source') return []
    const { toolId, label } = event.source as DesignSource
    return [info(`importing from ${toolName(toolId)}: ${label}`)]
  }

function commandLines(scope: DesignScope): ReturnType<LinesOf> {
  // The tool's id doubles as the name of the server in the command. Scopes other than an import
  // are drawn in Pen.dev, whatever the last source was.
  const server = scope.kind === 'import' ? scope.source.toolId : 'pen_dev'
  const command = `$ claude -p --tools ${FILE_TOOLS} --mcp-config ${server}  # ${scopeLabel(scope)}`
  return [{ text: command, tone: 'command' }, ...feedbackLine(feedbackOf(scope))]
}

function countsLine({ sync, screens, flows, gaps }: LogEvent, tool: DesignTool | undefined): string {
  // Screens that weren't found stay in the total as well: of 5 screens with one lost, the line
  // counts 5 and adds "1 not in design.pen".
  const lostCount = (screens as ShownScreen[]).filter(({ found }) => !found).length
  // The last entry is `false` when nothing is lost, and the filter below drops it, so no stray
  // separator is left at the end.
  const numbers = [
    plural((screens as unknown[]).length, 'screen'),
    plural((flows as unknown[]).length, 'flow'),
    plural((gaps as unknown[]).length, 'gap'),
    lostCount > 0 && `${lostCount} not in ${tool === 'figma' ? 'the Figma file' : 'design.pen'}`,
  ]
  const start = sync ? `synced from ${toolName(tool)} · ` : ''
  return `${start}${numbers.filter(Boolean).join(' · ')}`
}
