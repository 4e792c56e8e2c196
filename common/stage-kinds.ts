// What kind of stage a stage is, and in which special ways it may work: everybody decides it alike.

/** In the order of the standard pipeline, which says what a stage is when its record doesn't. So a new one goes last. */
export const STAGE_KINDS = [
  'premise',
  'features',
  'visual_identity',
  'screen_flow',
  'phase_breakdown',
  'implementation',
  'testing',
  'deploy_test',
  'validation',
  'deploy_production',
] as const
export type StageKind = (typeof STAGE_KINDS)[number]

export const STAGE_MODES = ['landing', 'brand_kit', 'single_page', 'import', 'quick'] as const
export type StageMode = (typeof STAGE_MODES)[number]

/** No pipeline has more. */
export const MOST_STAGES = 50

interface Kinded {
  number: number
  kind?: StageKind | null
}

export const kindOf = ({ kind, number }: Kinded): StageKind | null => kind || STAGE_KINDS[number - 1] || null

export const stageOfKind = <S extends Kinded>(stages: readonly S[], kind: StageKind): S | null =>
  stages.find(stage => kindOf(stage) === kind) ?? null

/** Of the other kinds there is one way only. */
export const MODES_OF: Readonly<Partial<Record<StageKind, readonly StageMode[]>>> = {
  premise: ['landing'],
  visual_identity: ['brand_kit'],
  screen_flow: ['single_page', 'import'],
  testing: ['quick'],
}

/** The mode, when a stage of this kind may have it. */
export const validMode = (kind: StageKind | null | undefined, mode: unknown): StageMode | null =>
  (kind && MODES_OF[kind]?.find(allowed => allowed === mode)) || null

const MODE_MARK = '--'
const MODE_SUFFIX = new RegExp(`${MODE_MARK}(${STAGE_MODES.join('|')})$`)
const LONGEST_ID = 64

/** What a stage does differently from its kind. Templates of older applications say it at the end of the stage's id. */
export const modeOf = (stage: { id: string; kind: StageKind; mode?: StageMode | null }): StageMode | null =>
  validMode(stage.kind, stage.mode) ?? validMode(stage.kind, MODE_SUFFIX.exec(stage.id)?.[1])

export const baseId = (id: string): string => id.replace(MODE_SUFFIX, '')

/** The id of a template's stage says how the stage works, so that templates keep it wherever they go. */
export function idWithMode(id: string, mode: StageMode | null): string {
  if (!mode) return baseId(id)
  const suffix = MODE_MARK + mode
  return baseId(id).slice(0, LONGEST_ID - suffix.length) + suffix
}
