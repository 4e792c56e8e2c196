/** Templates that the welcome makes for the user: a short one that is ready, and one of the stages that they pick. */
import { STAGE_KINDS, usualStage } from '../../../common/stage-kinds'
import type { GateMode, PipelineTemplate, StageKind, TemplateStage } from '../../../main/session/records'
import { newStage } from '../../projects/template-model'
import { isStandard } from './wizard-templates'

export type Preset = 'lean' | 'custom'

/** How a preset is offered in the welcome. */
interface PresetWords {
  name: string
  description: string
}

export const LEAN: PresetWords & { stages: readonly Pick<TemplateStage, 'kind' | 'gate'>[] } = {
  name: 'Lean prototype',
  description:
    'A clickable prototype to interview users. Skips visual identity, testing and production, and ends on a test URL you can share.',
  stages: [
    { kind: 'premise', gate: 'approval' },
    { kind: 'features', gate: 'approval' },
    { kind: 'screen_flow', gate: 'approval' },
    { kind: 'phase_breakdown', gate: 'auto' },
    { kind: 'implementation', gate: 'auto' },
    { kind: 'deploy_test', gate: 'auto' },
  ],
}

export const CUSTOM: PresetWords = {
  name: 'Custom',
  description: 'Start blank and pick stages and tools yourself.',
}

/** What a preset's template is described with in the library, once it has been made. */
export const DESCRIPTION_IN_TEMPLATES: Record<Preset, string> = {
  lean: LEAN.description,
  custom: 'Stages picked when this device was set up.',
}

export const defaultGate = (kind: StageKind): GateMode => usualStage(kind).gate

/** The stages of a preset, each copied from the workspace's built-in template: that one knows the tools that it calls. */
export function presetStages(
  preset: Preset,
  pickedKinds: readonly StageKind[],
  published: readonly PipelineTemplate[],
): TemplateStage[] {
  const builtInTemplate = published.find(isStandard) ?? published.find(({ builtIn }) => builtIn)
  const stageOf = (kind: StageKind): TemplateStage => {
    const usual = newStage(kind)
    const builtInStage = builtInTemplate?.stages.find(stage => stage.kind === kind)
    return builtInStage ? { ...builtInStage, id: usual.id, tools: [...builtInStage.tools] } : usual
  }
  return preset === 'lean'
    ? LEAN.stages.map(({ kind, gate }) => ({ ...stageOf(kind), gate }))
    : STAGE_KINDS.filter(kind => pickedKinds.includes(kind)).map(stageOf)
}

export const hasSameName = (one: string, other: string) =>
  one.trim().toLowerCase() === other.trim().toLowerCase()

/** The first of "Custom", "Custom 2", "Custom 3" … that no template has. */
export function freeName(name: string, templates: readonly Pick<PipelineTemplate, 'name'>[]): string {
  for (let number = 1; ; number++) {
    const candidate = number === 1 ? name : `${name} ${number}`
    if (!templates.some(template => hasSameName(template.name, candidate))) return candidate
  }
}
