/** Templates that the welcome makes for the user: a short one that is ready, and one of the stages that they pick. */
import { STAGE_KINDS, usualStage } from '../../../common/stage-kinds'
import type { GateMode, PipelineTemplate, StageKind, TemplateStage } from '../../../main/session/records'
import { newStage } from '../../projects/template-model'
import { isStandard } from './wizard-templates'

export type Preset = 'lean' | 'custom'

export const LEAN = {
  name: 'Lean prototype',
  description:
    'A clickable prototype to interview users. Skips visual identity, testing and production, and ends on a test URL you can share.',
  stages: [
    ['premise', 'approval'],
    ['features', 'approval'],
    ['screen_flow', 'approval'],
    ['phase_breakdown', 'auto'],
    ['implementation', 'auto'],
    ['deploy_test', 'auto'],
  ],
} as const satisfies { stages: readonly (readonly [StageKind, GateMode])[] } & Record<string, unknown>

export const CUSTOM = { name: 'Custom', description: 'Start blank and pick stages and tools yourself.' }

export const DESCRIPTION_IN_TEMPLATES: Record<Preset, string> = {
  lean: LEAN.description,
  custom: 'Stages picked when this device was set up.',
}

export const defaultGate = (kind: StageKind): GateMode => usualStage(kind).gate

/** The stages of a preset, with the tools that the workspace's own built-in template gives them. */
export function presetStages(
  preset: Preset,
  picked: readonly StageKind[],
  published: readonly PipelineTemplate[],
): TemplateStage[] {
  const like = published.find(isStandard) ?? published.find(({ builtIn }) => builtIn)
  const stage = (kind: StageKind): TemplateStage => {
    const fresh = newStage(kind)
    const known = like?.stages.find(each => each.kind === kind)
    return known ? { ...known, id: fresh.id, tools: [...known.tools] } : fresh
  }
  return preset === 'lean'
    ? LEAN.stages.map(([kind, gate]) => ({ ...stage(kind), gate }))
    : STAGE_KINDS.filter(kind => picked.includes(kind)).map(stage)
}

export const sameName = (one: string, other: string) =>
  one.trim().toLowerCase() === other.trim().toLowerCase()

/** "Custom", "Custom 2", "Custom 3" … */
export function freeName(name: string, templates: readonly Pick<PipelineTemplate, 'name'>[]): string {
  for (let number = 1; ; number++) {
    const candidate = number === 1 ? name : `${name} ${number}`
    if (!templates.some(template => sameName(template.name, candidate))) return candidate
  }
}
