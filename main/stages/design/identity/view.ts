// What the screen of stage 03 is sent, what the stage waits for, and what an approval of it covers.

import { firstPendingBefore } from '../../../pipeline'
import { failureOf } from '../../common/agent-story'
import { isBusy } from '../../common/record'
import type { OwnView } from '../../common/store-types'
import { storyOf } from '../story'
import { preferredEngine } from './engines'
import { linesOf } from './lines'
import {
  briefOf,
  currentDirections,
  deliverablesOf,
  featuresDoc,
  isSaved,
  needsBrand,
  phaseOf,
  type Stage03Memory,
  selectedOf,
  shownDirections,
} from './memory'

export function view(record: Stage03Memory): OwnView<'visual_identity'> {
  const pending = firstPendingBefore(record.project.stages, record.stage.number)
  const files = deliverablesOf(record)
  const preferred = preferredEngine(record.stage)
  return {
    ...storyOf(record, linesOf),
    mode: needsBrand(record) ? 'brand_kit' : 'standard',
    phase: phaseOf(record),
    pendingStage: pending && { number: pending.number, name: pending.name },
    working: record.working,
    preferredEngine: preferred,
    engine: record.inputs?.engine ?? preferred,
    engineRun: record.inputs?.run ?? null,
    engineNote: record.inputs?.engineNote ?? null,
    spec: record.spec,
    product: record.product,
    featuresDoc: featuresDoc(record),
    brief: briefOf(record),
    kit: record.inputs?.kit ?? null,
    samples: record.samples,
    directions: shownDirections(record),
    selected: selectedOf(record),
    deliverables: files.map(({ fileName, content, bytes }) => ({ fileName, content, bytes })),
    artifacts: record.artifacts,
    // Of an approved stage nothing is left to save. Its files may only differ since this version writes them differently.
    unsaved: phaseOf(record) !== 'approved' && files.some(file => !isSaved(record, file)),
    noImages: record.noImages,
  }
}

/** In characters. */
const MANY_LOGO_CHARACTERS = 250_000

/** The user's own logos may make the view so large that it takes a second to arrive. Then it is sent once a second at most. */
export function paceMs(record: Stage03Memory): number {
  const kit = record.inputs?.kit
  const ownLogos = [kit?.logo?.svg, kit?.logoDark?.svg, ...currentDirections(record).map(({ svg }) => svg)]
  const characters = ownLogos.reduce((sum, svg) => sum + (svg?.length ?? 0), 0)
  return characters > MANY_LOGO_CHARACTERS ? 1000 : 0
}

/** What the stage waits for from a person. Null: nothing. */
export function waits(record: Stage03Memory): string | null {
  if (isBusy(record)) return null
  if (record.noImages) return 'An image model, or a logo of your own'
  const phase = phaseOf(record)
  if (phase === 'not_started') return needsBrand(record) ? 'Your brand kit' : null
  if (phase !== 'review' || failureOf(record).error) return null
  return selectedOf(record) ? 'Your approval of the visual identity' : 'Your choice of a logo direction'
}

/** An approval covers the selected direction and its files, which hold its tokens and the brief as well. */
export function approves(record: Stage03Memory): { what: string; pieces: unknown } | null {
  const selected = selectedOf(record)
  if (phaseOf(record) !== 'review' || !selected) return null
  return {
    what: `Logo direction ${selected}`,
    pieces: [selected, deliverablesOf(record).map(({ sha256 }) => sha256)],
  }
}
