/** What is said before a project moves to another template. */
import type { PipelineKind, PipelineTemplate, Project, TemplatePlan } from '../../../../main/session/records'
import { NEEDS_CONNECTION } from '../../../ui/data/connectivity'
import { counted } from '../../../ui/format/numbers'
import { restartNumbers } from '../../changes/words'
import { currentIteration, nextIteration } from '../loop/loop'

const KIND_LABEL: Record<PipelineKind, string> = { linear: 'Linear', loop: 'Loop' }

export interface SwitchOption {
  id: string
  name: string
  /** "Loop · 10 stages" */
  summary: string
  /** Whether the project follows it now. */
  current: boolean
}

/** The templates that the project may follow: its own first, then the default one. */
export function switchOptions(
  templates: readonly PipelineTemplate[],
  currentId: string | null,
): SwitchOption[] {
  const rank = ({ id, isDefault }: PipelineTemplate) => {
    if (id === currentId) return 0
    if (isDefault) return 1
    return 2
  }
  return templates
    .filter(({ status }) => status === 'published')
    .sort((a, b) => rank(a) - rank(b))
    .map(({ id, name, kind, loop, stages }) => ({
      id,
      name,
      summary: `${KIND_LABEL[loop ? kind : 'linear']} · ${counted(stages.length, 'stage')}`,
      current: id === currentId,
    }))
}

type TemplateSource = Pick<Project, 'templateName' | 'templateVersion'>

/** "Standard MVP v4 → Release loop v2" */
export function switchStep(plan: TemplatePlan, project: TemplateSource): string {
  const name = plan.previousTemplate?.name ?? project.templateName ?? 'Custom pipeline'
  const version = plan.previousTemplate?.version ?? plan.fromVersion ?? project.templateVersion
  const from = version ? `${name} v${version}` : name
  return `${from} → ${plan.templateName} v${plan.toVersion}`
}

/** "Linear → Loop" */
export const pipelineKindLabel = ({ pipelineKind: { from, to } }: Pick<TemplatePlan, 'pipelineKind'>) =>
  from === to ? KIND_LABEL[to] : `${KIND_LABEL[from]} → ${KIND_LABEL[to]}`

export function switchLabel(plan: TemplatePlan | null): string {
  if (!plan) return 'Switch pipeline'
  return plan.restarts.length
    ? `Switch and restart ${restartNumbers(plan)}`
    : `Switch to ${plan.templateName}`
}

/**
 * Says, when the project moves to a loop whose last stage is done already, that the next iteration doesn't begin by itself.
 * Null in all other cases.
 */
export function shippedNote(
  { pipelineKind, stageCount, changes }: TemplatePlan,
  project: Pick<Project, 'stages' | 'iteration'>,
): string | null {
  const lastStage = project.stages.find(({ number }) => number === stageCount.to)
  const hasNewLastStage = changes.some(
    ({ stageNumber, change, effect }) =>
      stageNumber === stageCount.to && (change === 'added' || effect === 'restart'),
  )
  if (pipelineKind.to !== 'loop' || lastStage?.status !== 'done' || hasNewLastStage) return null
  return `Iteration ${currentIteration(project)} already shipped. The switch doesn’t start iteration ${nextIteration(project)}: start it from the Loop view when you’re ready.`
}

interface Preview {
  preview: TemplatePlan | null
  error: { message: string } | null
  loading: boolean
}

/** Why the project can't be moved now; undefined when it can. */
export function switchDisabledReason(online: boolean, { preview, error, loading }: Preview) {
  if (!online) return NEEDS_CONNECTION
  if (loading) return 'Loading what changes…'
  if (error) return error.message
  return preview ? preview.blocked[0]?.reason : 'Pick a template to see what changes first'
}
