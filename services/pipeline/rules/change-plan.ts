// What becomes of a project when its pipeline changes under the work that is in it. A stage with work in this iteration keeps
// its number, since the work on people's computers goes by it.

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

/** A stage of the target and the stage of the project that becomes it. */
interface Pair {
  number: number
  to: TemplateStage
  from: StageState | null
}

export function planChange(project: ProjectState, target: Pipeline): ChangePlan {
  const pairs = pair(project.stages, target.stages)
  const gone = project.stages.filter(stage => !pairs.some(({ from }) => from === stage))
  const changes = [
    ...pairs.flatMap(one => changeOf(one) ?? []),
    ...gone.map(stage => removal(stage, pairs.length)),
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

/** Only for a plan that nothing blocks. Nothing starts by it. */
export function applyChange(project: ProjectState, target: Pipeline): ProjectState {
  const { restarts } = planChange(project, target)
  const stages = pair(project.stages, target.stages).map(({ number, to, from }): StageState => {
    const settings = settingsOf(to)
    if (!from) return newStage(project.id, number, to)
    const unchanged =
      from.number === number && detailsOf(from, to).length === 0 && from.template_stage_id === to.id
    if (unchanged) return from
    return { ...from, ...settings, number, ...(restarts.includes(number) && STARTED_OVER) }
  })
  return { ...project, kind: target.kind, loop: target.loop, stages }
}

/** A stage that gets another number, or none. */
export interface StageMove {
  from: number
  to: number | null
}

export const movesOf = ({ stages }: ProjectState, target: Pipeline): StageMove[] => {
  const pairs = pair(stages, target.stages)
  const moves = stages.map(stage => ({
    from: stage.number,
    to: pairs.find(({ from }) => from === stage)?.number ?? null,
  }))
  // Earlier versions left there what a stage had that was dropped.
  const left = pairs.slice(stages.length).map(({ number }) => ({ from: number, to: null }))
  return [...moves, ...left].filter(({ from, to }) => from !== to)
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

/** By the id that both carry, else the first with the second of a kind, and so on. */
function pair(stages: readonly StageState[], targets: readonly TemplateStage[]): Pair[] {
  const free = new Set(stages)
  const take = (fits: (stage: StageState) => boolean) => {
    const stage = [...free].find(fits) ?? null
    if (stage) free.delete(stage)
    return stage
  }
  const byId = targets.map(to => take(from => from.template_stage_id === to.id && from.kind === to.kind))
  return targets.map((to, index) => ({
    number: index + 1,
    to,
    from: byId[index] ?? take(from => from.kind === to.kind),
  }))
}

const isBusy = ({ status }: StageState) => status === 'queued' || status === 'running'
const hasWork = ({ status }: StageState) => status !== 'not_started'

function changeOf({ number, to, from }: Pair): PlannedChange | null {
  const change = { name: to.name, stageNumber: number, previousNumber: from?.number ?? null }
  if (!from) return { ...change, change: 'added', effect: 'applies', details: [] }
  const details = detailsOf(from, to)
  const moves = from.number !== number
  if (!moves && details.length === 0) return null
  return {
    ...change,
    change: details.length ? 'updated' : 'moved',
    effect: moves && hasWork(from) ? 'blocked' : effectOf(from, to),
    details,
  }
}

function effectOf(from: StageState, to: TemplateStage): PlannedChange['effect'] {
  if (!hasWork(from)) return 'applies'
  if (isBusy(from)) return 'blocked'
  if (from.status === 'done') return 'kept'
  return from.mode === to.mode ? 'next_run' : 'restart'
}

/** The removed stage's number must stay free when there is work in it. */
function removal(stage: StageState, count: number): PlannedChange {
  const blocked = isBusy(stage) || (hasWork(stage) && stage.number <= count)
  return {
    change: 'removed',
    name: stage.name,
    stageNumber: null,
    previousNumber: stage.number,
    effect: blocked ? 'blocked' : 'removed',
    details: [],
  }
}

function reasonFor(stage: StageState | undefined): string {
  if (!stage) return 'This pipeline can’t change now.'
  const name = `${pad2(stage.number)} · ${stage.name}`
  return isBusy(stage)
    ? `${name} is under way. Wait for it or stop it first.`
    : `${name} has work in it and must keep its place.`
}

function detailsOf(from: StageState, to: TemplateStage): ChangeDetail[] {
  const details: ChangeDetail[] = []
  const compare = (field: ChangeDetail['field'], before: string | number | null, after: typeof before) => {
    if (before !== after) details.push({ field, from: before, to: after })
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

function loopChange(from: Pipeline, to: Pipeline): PlannedChange[] {
  const before = new Set(from.loop ? sentencesOf(from.loop, from) : ['The pipeline runs once.'])
  const after = to.loop ? sentencesOf(to.loop, to) : ['The pipeline runs once.']
  const details = after
    .filter(sentence => !before.has(sentence))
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

/** Everything that a loop says, one sentence a rule, so that two loops differ in their sentences. */
function sentencesOf(loop: ProjectLoop, { stages }: Pipeline): string[] {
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
      const span = numbers.map(pad2).join(', ') || 'no stages'
      const rule = {
        return: `goes back to ${label(onFailure.returnToStage)}, up to ${onFailure.maxAttempts} times`,
        pause: 'pauses for review',
        continue: 'goes on when only warnings are left',
      }[onFailure.action]
      return `${name} (${span}): a failure ${rule}.`
    }),
  ]
}
