// What kind of stage a stage is, and in which special ways it may work: the main process and the screens decide it
// alike.

import type { Stage, StageKind, StageMode } from '../../session/records'

/** In the order of the standard pipeline: what a stage is when its record doesn't say. */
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
] as const satisfies StageKind[]

/** The service lets no pipeline have more. */
export const LAST_STAGE = 50

type Kinded = Pick<Stage, 'number'> & { kind?: StageKind | null }

export const kindOf = ({ kind, number }: Kinded): StageKind | null => kind || STAGE_KINDS[number - 1] || null

export const stageOfKind = <S extends Kinded>(stages: readonly S[], kind: StageKind): S | null =>
  stages.find(stage => kindOf(stage) === kind) ?? null

/** Of the other kinds there is one way only. */
export const STAGE_MODES: Readonly<Partial<Record<StageKind, readonly StageMode[]>>> = {
  premise: ['landing'],
  visual_identity: ['brand_kit'],
  screen_flow: ['single_page', 'import'],
  testing: ['quick'],
}

/** The mode, when a stage of this kind may have it. */
export const validMode = (kind: StageKind | null | undefined, mode: unknown): StageMode | null =>
  (kind && STAGE_MODES[kind]?.find(allowed => allowed === mode)) || null
