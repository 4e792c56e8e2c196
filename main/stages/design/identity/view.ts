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

export function view(r: Stage03Memory): OwnView<'visual_identity'> {
  const pending = firstPendingBefore(r.project.stages, r.stage.number)
  const files = deliverablesOf(r)
  const preferred = preferredEngine(r.stage)
  return {
    ...storyOf(r, linesOf),
    mode: needsBrand(r) ? 'brand_kit' : 'standard',
    phase: phaseOf(r),
    pendingStage: pending && { number: pending.number, name: pending.name },
    working: r.working,
    preferredEngine: preferred,
    engine: r.asked?.engine ?? preferred,
    engineRun: r.asked?.run ?? null,
    engineNote: r.asked?.engineNote ?? null,
    spec: r.spec,
    product: r.product,
    featuresDoc: featuresDoc(r),
    brief: briefOf(r),
    kit: r.asked?.kit ?? null,
    samples: r.samples,
    directions: shownDirections(r),
    selected: selectedOf(r),
    deliverables: files.map(({ fileName, content, bytes }) => ({ fileName, content, bytes })),
    artifacts: r.artifacts,
    // What is approved can't be changed: an earlier version may have written the same a little differently.
    unsaved: phaseOf(r) !== 'approved' && files.some(file => !isSaved(r, file)),
    noImages: r.noImages,
  }
}

const LARGE = 250_000

/** Logos of the user's own may make the view so large that it takes a second to arrive. */
export function paceMs(r: Stage03Memory): number {
  const kit = r.asked?.kit
  const own = [kit?.logo?.svg, kit?.logoDark?.svg, ...directionsShown(r).map(({ svg }) => svg)]
  return own.reduce((size, svg) => size + (svg?.length ?? 0), 0) > LARGE ? 1000 : 0
}

export function waits(r: Stage03Memory): string | null {
  if (isBusy(r)) return null
  if (r.noImages) return 'An image model, or a logo of your own'
  const phase = phaseOf(r)
  if (phase === 'not_started') return needsBrand(r) ? 'Your brand kit' : null
  if (phase !== 'review' || failureOf(r).error) return null
  return selectedOf(r) ? 'Your approval of the visual identity' : 'Your choice of a logo direction'
}

/** The files hold the direction, its tokens and the brief. */
export function approves(r: Stage03Memory): { what: string; pieces: unknown } | null {
  const selected = selectedOf(r)
  if (phaseOf(r) !== 'review' || !selected) return null
  return {
    what: `Logo direction ${selected}`,
    pieces: [selected, deliverablesOf(r).map(({ sha256 }) => sha256)],
  }
}
