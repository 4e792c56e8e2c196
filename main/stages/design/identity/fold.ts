// What the lines of its run's log mean for the record of stage 03.

import { eventOf, type LogEvent, type LogLine } from '../../common/log'
import { foldStory } from '../story'
import { linesOf } from './lines'
import { directionFromLog, kitFromLog } from './logos-once'
import type { Asked, Decided, Progress, Stage03Memory, Turn } from './memory'
import type { DirectionId, IdentityBrief, LogoDirection, Stage03View } from './records'

export function fold(r: Stage03Memory, line: LogLine): void {
  const event = eventOf(line)
  foldStory(r, line, event, linesOf)
  if (event) EVENTS[event.type]?.(r, event, line)
}

const EVENTS: Record<string, (r: Stage03Memory, event: LogEvent, line: LogLine) => void> = {
  logo(r, { name, svg }) {
    r.logos[String(name)] = String(svg)
  },
  inputs(r, { type: _, again, ...inputs }, { run }) {
    const asked = inputs as unknown as Asked
    r.asked = { ...asked, run, kit: kitFromLog(asked.kit, r.logos) }
    if (again) return
    r.isDue = true
    r.turn = null
    r.progress = null
  },
  asking(r, { engine, device, old }) {
    r.turn = { engine, device, old } as Turn
  },
  proposal(r, { proposal, engine }) {
    r.progress = { proposal, engine, drawn: {} } as Progress
    // The old files were taken away before the turn: whatever is there now is its own.
    if (r.turn) r.turn.old = {}
  },
  mark(r, { item }) {
    const direction = item as LogoDirection
    if (r.progress) r.progress.drawn[direction.id] = direction
  },
  generated(r, { scope, brief, samples }) {
    if (scope) {
      delete r.edits[scope as DirectionId]
    } else {
      r.directions = {}
      r.edits = {}
      r.chosen = null
    }
    r.brief = brief as IdentityBrief
    r.samples = (samples as Stage03View['samples']) ?? r.samples
    r.isDue = false
    r.generations++
  },
  direction(r, { item }) {
    const direction = directionFromLog(item as LogoDirection, r.logos)
    r.directions[direction.id] = direction
  },
  decision(r, { decision }) {
    const made = decision as Decided
    // The decision was made elsewhere while somebody approved what they saw.
    if ((made.approvals ?? r.approvals) !== r.approvals) return
    if (made.kind === 'select') r.chosen = made.directionId
    else r.edits[made.directionId] = made.tokens
  },
  approved(r, { chosen, edits }) {
    r.chosen = chosen as DirectionId | null
    r.edits = edits as Stage03Memory['edits']
    r.approvals++
  },
  carried(r, { directions, edits, chosen, brief, samples }) {
    const known = (directions as LogoDirection[]).map(item => directionFromLog(item, r.logos))
    r.directions = Object.fromEntries(known.map(direction => [direction.id, direction]))
    r.edits = edits as Stage03Memory['edits']
    r.chosen = chosen as DirectionId | null
    r.brief = brief as IdentityBrief | null
    r.samples = samples as Stage03View['samples']
    r.approvals = 0
  },
}
