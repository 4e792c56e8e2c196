// The special way in which a stage may work, and how the ids of a template's stages carry it.

import { STAGE_MODES, type StageKind, type StageMode, traitsOf } from './stage-kinds'

/** The mode, when a stage of this kind may have it. */
export const validMode = (kind: StageKind | null | undefined, mode: unknown): StageMode | null =>
  traitsOf(kind)?.modes.find(allowed => allowed === mode) ?? null

const MODE_MARK = '--'
const MODE_SUFFIX = new RegExp(`${MODE_MARK}(${STAGE_MODES.join('|')})$`)
const LONGEST_ID = 64

/** The mode that a stage of a template works in. Services that don't know modes have only kept it in the stage's id. */
export const modeOf = (stage: { id: string; kind: StageKind; mode?: StageMode | null }): StageMode | null =>
  validMode(stage.kind, stage.mode) ?? validMode(stage.kind, MODE_SUFFIX.exec(stage.id)?.[1])

const baseId = (id: string): string => id.replace(MODE_SUFFIX, '')

/**
 * Writes the mode at the end of the stage's id, as in "stg_1--brand_kit". Services and applications that don't know
 * modes keep the ids, and so the modes with them.
 */
export function idWithMode(id: string, mode: StageMode | null): string {
  if (!mode) return baseId(id)
  const suffix = MODE_MARK + mode
  return baseId(id).slice(0, LONGEST_ID - suffix.length) + suffix
}
