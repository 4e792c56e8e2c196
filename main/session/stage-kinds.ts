// The ten kinds of stages, the special ways in which some of them work, and the ids that carry such a way.

import { STAGE_MODES, validMode } from '../core/bridge/stage-kinds'
import type { PipelineTemplate, Project, Stage, StageMode, TemplateStage } from './records'

export { kindOf, STAGE_KINDS, STAGE_MODES, stageOfKind, validMode } from '../core/bridge/stage-kinds'

const LONGEST_ID = 64
const MODE_MARK = '--'
const MODE_SUFFIX = new RegExp(`${MODE_MARK}(${Object.values(STAGE_MODES).flat().join('|')})$`)

export const baseId = (id: string): string => id.replace(MODE_SUFFIX, '')

/** The id of a template's stage says how the stage works, so that templates keep it wherever they go. */
export function idWithMode(id: string, mode: StageMode | null): string {
  if (!mode) return baseId(id)
  const suffix = MODE_MARK + mode
  return baseId(id).slice(0, LONGEST_ID - suffix.length) + suffix
}

export const modeOf = ({ id, kind, mode }: Pick<TemplateStage, 'id' | 'kind' | 'mode'>): StageMode | null =>
  validMode(kind, mode) ?? validMode(kind, MODE_SUFFIX.exec(id)?.[1])

export const withModes = (template: PipelineTemplate): PipelineTemplate => ({
  ...template,
  stages: (template.stages ?? []).map(stage => ({ ...stage, mode: modeOf(stage) })),
})

/** The iteration that a stage's runs belong to. Null: list all of them. */
export const runsIteration = (
  { iteration }: Pick<Project, 'iteration'>,
  { carried }: Pick<Stage, 'carried'>,
): number | null => (!carried && Number.isInteger(iteration) && iteration > 0 ? iteration : null)
