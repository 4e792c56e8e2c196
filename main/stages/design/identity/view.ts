// What stage 03 shows of its record.

import { firstPendingBefore } from '../../../pipeline'
import { failureOf } from '../../common/agent-story'
import { isBusy } from '../../common/record'
import type { OwnView } from '../../common/store-types'
import { storyOf } from '../story'
import { preferredEngine } from './engines'
import { linesOf } from './lines'
import {
  briefOf,
  deliverablesOf,
  directionsShown,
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
    engine: record.asked?.engine ?? preferred,
    engineRun: record.asked?.run ?? null,
    engineNote: record.asked?.engineNote ?? null,
    spec: record.spec,
    product: record.product,
    featuresDoc: featuresDoc(record),
    brief: briefOf(record),
    kit: record.asked?.kit ?? null,
    samples: record.samples,
    directions: shownDirections(record),
    selected: selectedOf(record),
    deliverables: files.map(({ fileName, content, bytes }) => ({ fileName, content, bytes })),
    artifacts: record.artifacts,
    // What is approved can't be changed: an earlier version may have written the same a little differently.
    unsaved: phaseOf(record) !== 'approved' && files.some(file => !isSaved(record, file)),
    noImages: record.noImages,
  }
}

const LARGE = 250_000

/** Logos of the user's own may make the view so large that it takes a second to arrive. */
export function paceMs(record: Stage03Memory): number {
  const kit = record.asked?.kit
  const own = [kit?.logo?.svg, kit?.logoDark?.svg, ...directionsShown(record).map(({ svg }) => svg)]
  return own.reduce((size, svg) => size + (svg?.length ?? 0), 0) > LARGE ? 1000 : 0
}

export function waits(record: Stage03Memory): string | null {
  if (isBusy(record)) return null
  if (record.noImages) return 'An image model, or a logo of your own'
  const phase = phaseOf(record)
  if (phase === 'not_started') return needsBrand(record) ? 'Your brand kit' : null
  if (phase !== 'review' || failureOf(record).error) return null
  return selectedOf(record) ? 'Your approval of the visual identity' : 'Your choice of a logo direction'
}

/** The files hold the direction, its tokens and the brief. */
export function approves(record: Stage03Memory): { what: string; pieces: unknown } | null {
  const selected = selectedOf(record)
  if (phaseOf(record) !== 'review' || !selected) return null
  return {
    what: `Logo direction ${selected}`,
    pieces: [selected, deliverablesOf(record).map(({ sha256 }) => sha256)],
  }
}
