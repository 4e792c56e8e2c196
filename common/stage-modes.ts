// The special way in which a stage may work, and how the ids of a template's stages carry it.

import { STAGE_MODES, type StageKind, type StageMode, traitsOf } from './stage-kinds'

/** The mode, when a stage of this kind may have it. */
export const validMode = (kind: StageKind | null | undefined, mode: unknown): StageMode | null =>
  traitsOf(kind)?.modes.find(allowed => allowed === mode) ?? null

const MODE_MARK = '--'
const MODE_SUFFIX = new RegExp(`${MODE_MARK}(${STAGE_MODES.join('|')})$`)
const LONGEST_ID = 64

/** What a stage does differently from its kind. Templates of older applications say it at the end of the stage's id. */
export const modeOf = (stage: { id: string; kind: StageKind; mode?: StageMode | null }): StageMode | null =>
  validMode(stage.kind, stage.mode) ?? validMode(stage.kind, MODE_SUFFIX.exec(stage.id)?.[1])

const baseId = (id: string): string => id.replace(MODE_SUFFIX, '')

/** The id of a template's stage says how the stage works, so that templates keep it wherever they go. */
export function idWithMode(id: string, mode: StageMode | null): string {
  if (!mode) return baseId(id)
  const suffix = MODE_MARK + mode
  return baseId(id).slice(0, LONGEST_ID - suffix.length) + suffix
}
