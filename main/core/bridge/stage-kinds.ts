// What kind of stage a stage is: the main process and the screens decide it alike.

import type { Stage, StageKind } from '../../session/records'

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

type Kinded = Pick<Stage, 'number'> & { kind?: StageKind | null }

export const kindOf = ({ kind, number }: Kinded): StageKind | null => kind || STAGE_KINDS[number - 1] || null

export const stageOfKind = <S extends Kinded>(stages: readonly S[], kind: StageKind): S | null =>
  stages.find(stage => kindOf(stage) === kind) ?? null
