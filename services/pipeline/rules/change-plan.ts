// What becomes of a project when its pipeline changes while there is work in it. A stage with work in this iteration
// has to keep its number, by which the work on people's computers is found.

import { pad2 } from '../../../common/texts'
import type {
  ChangeDetail,
  ChangePlan,
  PlannedChange,
  ProjectLoop,
  TemplateStage,
} from '../../../main/session/records'
import { type Pipeline, pipelineOfProject } from './pipeline-form'
import { type ProjectState, STARTED_OVER, type StageState } from './project-state'

/** A stage of the new pipeline, and the stage of the project that becomes it. */
interface Pair {
  /** The stage's number in the new pipeline. */
  number: number
  to: TemplateStage
  /** Null for a stage that is new. */
  from: StageState | null
}

/** Says what would change, and what stands in the way. */
export function planChange(project: ProjectState, target: Pipeline): ChangePlan {
  const pairs = pairStages(project.stages, target.stages)
  const removedStages = project.stages.filter(stage => !pairs.some(({ from }) => from === stage))
  const changes = [
    ...pairs.flatMap(pair => changeOf(pair) ?? []),
    ...removedStages.map(stage => removal(stage, pairs.length)),
    ...loopChange(pipelineOfProject(project), target),
  ]
  const { template_name: name, template_version: version } = project
  return {
    previousTemplate: name ? { name, version } : null,
    fromVersion: version,
    pipelineKind: { from: project.kind, to: target.kind },
    stageCount: { from: project.stages.length, to: pairs.length },
    changes,
    restarts: changes.flatMap(({ effect, stageNumber }) => (effect === 'restart' && stageNumber) || []),
    blocked: changes
      .filter(({ effect }) => effect === 'blocked')
      .map(change => ({
        stageNumber: change.previousNumber ?? 0,
        reason: reasonFor(project.stages.find(({ number }) => number === change.previousNumber)),
      })),
  }
}

/** The project with the new pipeline. Call it only when nothing in the plan is blocked. No stage starts by it. */
export function applyChange(project: ProjectState, target: Pipeline): ProjectState {
  const { restarts } = planChange(project, target)
  const stages = pairStages(project.stages, target.stages).map(({ number, to, from }): StageState => {
    if (!from) return newStage(project.id, number, to)
    const isUnchanged =
      from.number === number && detailsOf(from, to).length === 0 && from.template_stage_id === to.id
    if (isUnchanged) return from
    return { ...from, ...settingsOf(to), number, ...(restarts.includes(number) && STARTED_OVER) }
  })
  return { ...project, kind: target.kind, loop: target.loop, stages }
}

/** A stage that gets another number. `to` is null when it is dropped. */
export interface StageMove {
  from: number
  to: number | null
}

export const movesOf = ({ stages }: ProjectState, target: Pipeline): StageMove[] => {
  const pairs = pairStages(stages, target.stages)
  return stages
    .map(stage => ({ from: stage.number, to: pairs.find(({ from }) => from === stage)?.number ?? null }))
    .filter(({ from, to }) => from !== to)
}

export const newStage = (projectId: string, number: number, settings: TemplateStage): StageState => ({
  project_id: projectId,
  number,
  ...settingsOf(settings),
  ...STARTED_OVER,
  last_run_at: null,
  iteration: null,
  loop_return: null,
  completed_in: null,
  returns: 0,
})

const settingsOf = (stage: TemplateStage) => ({
  template_stage_id: stage.id,
  name: stage.name,
  kind: stage.kind,
  mode: stage.mode,
  tools: stage.tools,
  gate_mode: stage.gate,
  max_attempts: stage.maxAttempts,
  artifact_name: stage.artifactName,
})

/**
 * Finds for each stage of the new pipeline the one that becomes it: the stage with the same id, else the first of the
 * same kind that no other has taken.
 */
function pairStages(stages: readonly StageState[], targets: readonly TemplateStage[]): Pair[] {
  const remaining = new Set(stages)
  const takeFirst = (fits: (stage: StageState) => boolean) => {
    const stage = [...remaining].find(fits) ?? null
    if (stage) remaining.delete(stage)
    return stage
  }
  const withSameId = targets.map(to =>
    takeFirst(from => from.template_stage_id === to.id && from.kind === to.kind),
  )
  return targets.map((to, index) => ({
    number: index + 1,
    to,
    from: withSameId[index] ?? takeFirst(from => from.kind === to.kind),
  }))
}

const isBusy = ({ status }: StageState) => status === 'queued' || status === 'running'
const hasWork = ({ status }: StageState) => status !== 'not_started'

/** Null: the stage stays as it is. */
function changeOf({ number, to, from }: Pair): PlannedChange | null {
  const change = { name: to.name, stageNumber: number, previousNumber: from?.number ?? null }
  if (!from) return { ...change, change: 'added', effect: 'applies', details: [] }
  const details = detailsOf(from, to)
  const isMoved = from.number !== number
  if (!isMoved && details.length === 0) return null
  return {
    ...change,
    change: details.length ? 'updated' : 'moved',
    effect: isMoved && hasWork(from) ? 'blocked' : effectOf(from, to),
    details,
  }
}

/**
 * What new settings do to a stage that has work in it. Work that is under way blocks them, and a stage that is done keeps
 * its result. Any other starts over with another mode, and otherwise has them from its next run on.
 */
function effectOf(from: StageState, to: TemplateStage): PlannedChange['effect'] {
  if (!hasWork(from)) return 'applies'
  if (isBusy(from)) return 'blocked'
  if (from.status === 'done') return 'kept'
  return from.mode === to.mode ? 'next_run' : 'restart'
}

/**
 * `newCount` is how many stages the new pipeline has. With work in the removed stage, none of them may get its number.
 */
function removal(stage: StageState, newCount: number): PlannedChange {
  const isBlocked = isBusy(stage) || (hasWork(stage) && stage.number <= newCount)
  return {
    change: 'removed',
    name: stage.name,
    stageNumber: null,
    previousNumber: stage.number,
    effect: isBlocked ? 'blocked' : 'removed',
    details: [],
  }
}

/** Says why a change of this stage is blocked. */
function reasonFor(stage: StageState | undefined): string {
  if (!stage) return 'This pipeline can’t change now.'
  const name = `${pad2(stage.number)} · ${stage.name}`
  return isBusy(stage)
    ? `${name} is under way. Wait for it or stop it first.`
    : `${name} has work in it and must keep its place.`
}

/** In which settings the stage and its place in the new pipeline differ. */
function detailsOf(from: StageState, to: TemplateStage): ChangeDetail[] {
  const details: ChangeDetail[] = []
  const compare = (
    field: ChangeDetail['field'],
    current: string | number | null,
    next: string | number | null,
  ) => {
    if (current !== next) details.push({ field, from: current, to: next })
  }
  compare('name', from.name, to.name)
  if (from.tools.join() !== to.tools.join()) {
    const added = to.tools.filter(tool => !from.tools.includes(tool))
    const removed = from.tools.filter(tool => !to.tools.includes(tool))
    details.push({ field: 'tools', added, removed, reordered: added.length + removed.length === 0 })
  }
  compare('gate', from.gate_mode, to.gate)
  compare('maxAttempts', from.max_attempts, to.maxAttempts)
  compare('mode', from.mode, to.mode)
  compare('artifactName', from.artifact_name, to.artifactName)
  return details
}

/** One change that tells all that is new in the loop, or none. */
function loopChange(from: Pipeline, to: Pipeline): PlannedChange[] {
  const currentSentences = loopSentences(from)
  const details = loopSentences(to)
    .filter(sentence => !currentSentences.includes(sentence))
    .map((summary): ChangeDetail => ({ field: 'loop', summary }))
  if (!details.length) return []
  return [
    {
      change: 'loop',
      name: 'Loop',
      stageNumber: null,
      previousNumber: null,
      effect: 'applies',
      details,
    },
  ]
}

/** Tells a pipeline's loop in sentences, one for each rule. Where two loops differ, their sentences do. */
function loopSentences({ loop, stages }: Pipeline): string[] {
  if (!loop) return ['The pipeline runs once.']
  const label = (number: number | null) =>
    number ? `${pad2(number)} · ${stages[number - 1]?.name ?? ''}` : 'an earlier stage'
  return [
    `The next iteration starts at ${label(loop.reentryStage)}.`,
    loop.trigger === 'manual'
      ? 'The next iteration starts by hand.'
      : 'The next iteration may start once the last stage is approved.',
    loop.firstIterationStages.length
      ? `In the first iteration only: ${loop.firstIterationStages.map(label).join(', ')}.`
      : 'Every stage runs in every iteration.',
    ...loop.phases.map(({ name, stages: numbers, onFailure }) => {
      const phaseStages = numbers.map(pad2).join(', ') || 'no stages'
      return `${name} (${phaseStages}): a failure ${failureRule(onFailure, label)}.`
    }),
  ]
}

function failureRule(
  { action, returnToStage, maxAttempts }: ProjectLoop['phases'][number]['onFailure'],
  label: (number: number | null) => string,
): string {
  if (action === 'return') return `goes back to ${label(returnToStage)}, up to ${maxAttempts} times`
  if (action === 'pause') return 'pauses for review'
  return 'goes on when only warnings are left'
}
