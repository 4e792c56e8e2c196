// Words the events of stage 03 as lines of the log that its screen shows.

import { FILE_TOOLS } from '../../../agents'
import { brandGaps } from '../../../core/bridge/brand'
import type { LogEvent } from '../../common/log'
import { feedbackLine, info, type LinesOf } from '../story'
import type { IdentityInputs } from './memory'
import type { IdentityDecision, IdentityEngine, LogoDirection } from './records'

/** The commands that stand for the agents' work in that log. */
const COMMAND: Record<IdentityEngine, string> = {
  chatgpt: 'codex exec --sandbox workspace-write',
  claude_code: `claude -p --tools ${FILE_TOOLS}`,
  opencode: 'opencode run --format json',
}

/**
 * By type of event. The events are cast, not checked, so each entry relies on the fields that were
 * logged.
 */
const LINES: Record<string, LinesOf> = {
  // With `as_is` no agent works, so it returns before the command is shown. An engine that COMMAND
  // doesn't know is shown with the command of `claude_code`.
  inputs(event) {
    const { task, engine, engineNote, kit, feedback } = event as LogEvent & Omit<IdentityInputs, 'run'>
    if (task === 'as_is') return [info('using your brand kit as it is — nothing to generate')]
    return [
      ...(engineNote ? [info(engineNote)] : []),
      { text: `$ ${COMMAND[engine] ?? COMMAND.claude_code} < .vask/identity/brief.md`, tone: 'command' },
      ...(kit ? [info(kitLine(kit, task))] : []),
      ...feedbackLine(feedback),
    ]
  },
  // ['A', 'B'] gives “directions A · B ready”, and ['B'] gives “direction B ready”.
  generated({ ids }) {
    const all = Array.isArray(ids) ? ids : []
    return [info(`direction${all.length === 1 ? '' : 's'} ${all.join(' · ')} ready`)]
  },
  // An upload comes first, since nobody has drawn it. A mark found in the checkout has no
  // `imageModel`, so the brackets are left out: “A · Open door — mark by ChatGPT, vectorized”.
  direction({ item }) {
    const { id, name, imageBy, imageModel } = item as LogoDirection
    if (imageBy === 'upload') return [info(`${name} — your logo, with the kit completed`)]
    const by = imageBy === 'chatgpt' ? 'ChatGPT' : 'Plovin Platform'
    const model = imageModel ? ` (${imageModel})` : ''
    return [info(`${id} · ${name} — mark by ${by}${model}, vectorized`)]
  },
  // Whatever isn't a `select` counts as an edit of tokens, as it does in `fold`.
  decision({ decision }) {
    const { kind, directionId } = decision as IdentityDecision
    if (kind === 'select') return [info(`selected direction ${directionId}`)]
    return [info(`tokens edited · direction ${directionId}`)]
  },
}

/**
 * Only `complete` fills gaps; other tasks take the kit as given for new marks. A missing logo
 * isn't named among the gaps, and if nothing else is missing, the line ends in “details”.
 */
function kitLine(kit: NonNullable<IdentityInputs['kit']>, task: IdentityInputs['task']): string {
  if (task !== 'complete') return 'designing marks in your brand kit’s colors and fonts'
  const gaps = brandGaps(kit).filter(gap => gap !== 'logo')
  return `completing your brand kit: ${gaps.join(', ') || 'details'}`
}

/**
 * An event without an entry, such as `mark` or `proposal`, adds no line.
 */
export const linesOf: LinesOf = event => LINES[event.type]?.(event) ?? []
