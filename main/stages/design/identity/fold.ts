// What the lines of its run's log mean for the record of stage 03.

import { eventOf, type LogEvent, type LogLine } from '../../common/log'
import { foldStory } from '../story'
import { linesOf } from './lines'
import { directionFromLog, kitFromLog } from './logos-once'
import type { Asked, Decided, Progress, Stage03Memory, Turn } from './memory'
import type { DirectionId, IdentityBrief, LogoDirection, Stage03View } from './records'

export function fold(record: Stage03Memory, line: LogLine): void {
  const event = eventOf(line)
  foldStory(record, line, event, linesOf)
  if (event) EVENTS[event.type]?.(record, event, line)
}

const EVENTS: Record<string, (record: Stage03Memory, event: LogEvent, line: LogLine) => void> = {
  logo(record, { name, svg }) {
    record.logos[String(name)] = String(svg)
  },
  inputs(record, { type: _, again, ...inputs }, { run }) {
    const asked = inputs as unknown as Asked
    record.asked = { ...asked, run, kit: kitFromLog(asked.kit, record.logos) }
    if (again) return
    record.isDue = true
    record.turn = null
    record.progress = null
  },
  asking(record, { engine, device, old }) {
    record.turn = { engine, device, old } as Turn
  },
  proposal(record, { proposal, engine }) {
    record.progress = { proposal, engine, drawn: {} } as Progress
    // The old files were taken away before the turn: whatever is there now is its own.
    if (record.turn) record.turn.old = {}
  },
  mark(record, { item }) {
    const direction = item as LogoDirection
    if (record.progress) record.progress.drawn[direction.id] = direction
  },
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
    record.isDue = false
    record.generations++
  },
  direction(record, { item }) {
    const direction = directionFromLog(item as LogoDirection, record.logos)
    record.directions[direction.id] = direction
  },
  decision(record, { decision }) {
    const made = decision as Decided
    // The decision was made elsewhere while somebody approved what they saw.
    if ((made.approvals ?? record.approvals) !== record.approvals) return
    if (made.kind === 'select') record.chosen = made.directionId
    else record.edits[made.directionId] = made.tokens
  },
  approved(record, { chosen, edits }) {
    record.chosen = chosen as DirectionId | null
    record.edits = edits as Stage03Memory['edits']
    record.approvals++
  },
  carried(record, { directions, edits, chosen, brief, samples }) {
    const known = (directions as LogoDirection[]).map(item => directionFromLog(item, record.logos))
    record.directions = Object.fromEntries(known.map(direction => [direction.id, direction]))
    record.edits = edits as Stage03Memory['edits']
    record.chosen = chosen as DirectionId | null
    record.brief = brief as IdentityBrief | null
    record.samples = samples as Stage03View['samples']
    record.approvals = 0
  },
}
