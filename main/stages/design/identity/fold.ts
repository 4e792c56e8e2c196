// Brings the record of stage 03 up to date with each line of its runs' logs.

import { eventOf, type LogEvent, type LogLine } from '../../common/log'
import { foldStory } from '../story'
import { linesOf } from './lines'
import { directionFromLog, kitFromLog } from './logos-once'
import type { IdentityInputs, LoggedDecision, Progress, Stage03Memory, Turn } from './memory'
import type { DirectionId, IdentityBrief, LogoDirection, Stage03View } from './records'

export function fold(record: Stage03Memory, line: LogLine): void {
  const event = eventOf(line)
  foldStory(record, line, event, linesOf)
  if (event) EVENTS[event.type]?.(record, event, line)
}

/** What each type of event changes in the record. */
const EVENTS: Record<string, (record: Stage03Memory, event: LogEvent, line: LogLine) => void> = {
  /** The SVG of a logo. Later events only have its name. */
  logo(record, { name, svg }) {
    record.logos[String(name)] = String(svg)
  },
  /** What the user asks for. `again`: the same request in another run, or for another agent that goes on with it. */
  inputs(record, { type: _, again: isRepeated, ...fields }, { run }) {
    const inputs = fields as unknown as IdentityInputs
    record.inputs = { ...inputs, run, kit: kitFromLog(inputs.kit, record.logos) }
    if (isRepeated) return
    record.areDirectionsDue = true
    record.turn = null
    record.progress = null
  },
  /** Whose turn it is, on which computer, and which files lay there before it (`old`). */
  asking(record, { engine, device, old }) {
    record.turn = { engine, device, old } as Turn
  },
  proposal(record, { proposal, engine }) {
    record.progress = { proposal, engine, drawn: {} } as Progress
    // The old files were taken away before the turn: whatever is there now, the turn has written.
    if (record.turn) record.turn.old = {}
  },
  /** The mark of one proposed direction is drawn. */
  mark(record, { item }) {
    const direction = item as LogoDirection
    if (record.progress) record.progress.drawn[direction.id] = direction
  },
  /** The work is done, and its directions follow in events of their own. With `scope`, only that one was made anew. */
  generated(record, { scope, brief, samples }) {
    if (scope) {
      delete record.edits[scope as DirectionId]
    } else {
      record.directions = {}
      record.edits = {}
      record.chosen = null
    }
    record.brief = brief as IdentityBrief
    record.samples = (samples as Stage03View['samples']) ?? record.samples
    record.areDirectionsDue = false
    record.generations++
  },
  direction(record, { item }) {
    const direction = directionFromLog(item as LogoDirection, record.logos)
    record.directions[direction.id] = direction
  },
  decision(record, { decision }) {
    const logged = decision as LoggedDecision
    // Made on another computer, which hadn't heard of the approval yet: what was approved stays.
    if ((logged.approvals ?? record.approvals) !== record.approvals) return
    if (logged.kind === 'select') record.chosen = logged.directionId
    else record.edits[logged.directionId] = logged.tokens
  },
  approved(record, { chosen, edits }) {
    record.chosen = chosen as DirectionId | null
    record.edits = edits as Stage03Memory['edits']
    record.approvals++
  },
  /** What the stage has brought along from an earlier iteration. */
  carried(record, { directions, edits, chosen, brief, samples }) {
    const carriedDirections = (directions as LogoDirection[]).map(item =>
      directionFromLog(item, record.logos),
    )
    record.directions = Object.fromEntries(carriedDirections.map(direction => [direction.id, direction]))
    record.edits = edits as Stage03Memory['edits']
    record.chosen = chosen as DirectionId | null
    record.brief = brief as IdentityBrief | null
    record.samples = samples as Stage03View['samples']
    record.approvals = 0
  },
}
