// A pipeline without any work in it. Templates, the projects' own copies and the pipeline files in their repositories
// all take this form, so that they can be compared.

import { createHash } from 'node:crypto'
import { firstIterationIds, PHASE_DEFAULT_ATTEMPTS } from '../../../common/pipelines'
import { modeOf } from '../../../common/stage-modes'
import type { PipelineKind, ProjectLoop, TemplateLoop, TemplateStage } from '../../../main/session/records'
import type { ProjectState } from './project-state'

export interface Pipeline {
  kind: PipelineKind
  stages: TemplateStage[]
  /** Names the stages by their numbers. In templates and pipeline files, a loop names them by their ids. */
  loop: ProjectLoop | null
}

export function pipelineOfTemplate(template: {
  kind: PipelineKind
  stages: TemplateStage[]
  loop: TemplateLoop | null
}): Pipeline {
  const stages = template.stages.map(stage => ({ ...stage, mode: modeOf(stage) }))
  const { loop } = template
  if (template.kind !== 'loop' || !loop) return { kind: 'linear', stages, loop: null }

  const numberOf = (id: string | null | undefined) => stages.findIndex(stage => stage.id === id) + 1 || null
  const firstIterationStages = firstIterationIds(loop, stages).flatMap(id => numberOf(id) ?? [])
  return {
    kind: 'loop',
    stages,
    loop: {
      reentryStage: numberOf(loop.reentryStageId) ?? 1,
      firstIterationStages,
      carryOver: firstIterationStages.length ? 'approved_artifacts' : 'none',
      trigger: loop.trigger,
      phases: loop.phases.map(({ id, name, stageIds, onFailure }) => ({
        id,
        name,
        stages: stageIds.flatMap(stageId => numberOf(stageId) ?? []),
        onFailure: {
          action: onFailure.action,
          returnToStage: onFailure.action === 'return' ? numberOf(onFailure.returnToStageId) : null,
          maxAttempts:
            onFailure.action === 'return' ? (onFailure.maxAttempts ?? PHASE_DEFAULT_ATTEMPTS) : null,
        },
      })),
    },
  }
}

export const pipelineOfProject = (project: ProjectState): Pipeline => ({
  kind: project.kind,
  stages: project.stages.map(stage => ({
    id: stage.template_stage_id,
    kind: stage.kind,
    name: stage.name,
    artifactName: stage.artifact_name,
    tools: stage.tools,
    gate: stage.gate_mode,
    maxAttempts: stage.max_attempts,
    mode: stage.mode,
  })),
  loop: project.loop,
})

/** The loop in the form of templates and pipeline files, which name stages by their ids. */
export function templateLoopOf({ loop, stages }: Pipeline): TemplateLoop | null {
  if (!loop) return null
  const idOf = (number: number | null) => (number ? (stages[number - 1]?.id ?? null) : null)
  return {
    reentryStageId: idOf(loop.reentryStage) ?? '',
    trigger: loop.trigger,
    carryOver: loop.carryOver,
    firstIterationStageIds: loop.firstIterationStages.flatMap(number => idOf(number) ?? []),
    phases: loop.phases.map(phase => ({
      id: phase.id,
      name: phase.name,
      stageIds: phase.stages.flatMap(number => idOf(number) ?? []),
      onFailure: {
        action: phase.onFailure.action,
        returnToStageId: idOf(phase.onFailure.returnToStage),
        maxAttempts: phase.onFailure.maxAttempts,
      },
    })),
  }
}

/**
 * A digest that is the same for pipelines that do the same. Ids don't count, since they only tie a pipeline's parts
 * together. What is digested must keep its form: digests are stored with the projects.
 */
export function digestOf({ kind, stages, loop }: Pipeline): string {
  const content = {
    kind,
    stages: stages.map(stage => [
      stage.kind,
      stage.name,
      stage.artifactName,
      stage.tools,
      stage.gate,
      stage.maxAttempts,
      stage.mode,
    ]),
    loop: loop && [
      loop.reentryStage,
      loop.trigger,
      loop.firstIterationStages,
      loop.phases.map(({ name, stages, onFailure }) => [
        name,
        stages,
        onFailure.action,
        onFailure.returnToStage,
        onFailure.maxAttempts,
      ]),
    ],
  }
  return createHash('sha256').update(JSON.stringify(content)).digest('hex')
}
