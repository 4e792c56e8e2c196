/** What there is to know of a project's loop: its iteration, its phases, and how far it has come. */
import { restartOf } from '../../../../common/iterations'
import { isInterrupted, standingOf } from '../../../../common/whose-turn'
import type { LoopPhase, Project, ProjectLoop, Stage } from '../../../../main/session/records'
import { pad2 } from '../../../ui/format/numbers'
import { endOf } from '../../../ui/format/stages'
import { uncapitalized } from '../../../ui/format/text'

/** The phase that closes every loop after its own phases. */
export const MAINTAIN_NAME = 'Maintain'

type LoopingProject = Pick<Project, 'pipelineKind' | 'loop' | 'iteration'>

export const isLoopProject = <P extends Pick<Project, 'pipelineKind' | 'loop'>>(
  project: P | null | undefined,
): project is P & { loop: ProjectLoop } => project?.pipelineKind === 'loop' && project.loop !== null

export const currentIteration = ({ iteration }: Pick<Project, 'iteration'>) => iteration || 1
export const nextIteration = (project: Pick<Project, 'iteration'>) => currentIteration(project) + 1

export const phaseOfStage = (
  loop: Pick<ProjectLoop, 'phases'> | null,
  stageNumber: number,
): LoopPhase | null => loop?.phases.find(({ stages }) => stages.includes(stageNumber)) ?? null

const NODE_TONES = {
  done: 'done',
  running: 'running',
  needs_review: 'review',
  interrupted: 'review',
  failed: 'failed',
  queued: 'queued',
} as const

export type NodeTone = (typeof NODE_TONES)[keyof typeof NODE_TONES] | 'idle'

/** How a stage is drawn on the ring. */
export const nodeTone = (status: string): NodeTone => NODE_TONES[status as keyof typeof NODE_TONES] ?? 'idle'

export const doneStages = (stages: readonly Pick<Stage, 'status'>[]) =>
  stages.filter(({ status }) => status === 'done').length

export const loopPercent = (stages: readonly Pick<Stage, 'status'>[]) =>
  stages.length ? Math.round((doneStages(stages) / stages.length) * 100) : 0

type ShippingProject = LoopingProject & { stages: readonly Pick<Stage, 'number' | 'status'>[] }

/** Whether the last stage has shipped and no other is at work. */
export function canStartNextIteration(project: ShippingProject | null | undefined): boolean {
  if (!isLoopProject(project) || !project.stages.length) return false
  const lastStage = project.stages.reduce((last, stage) => (stage.number > last.number ? stage : last))
  const isAnyAtWork = project.stages.some(({ status }) => status === 'queued' || status === 'running')
  return lastStage.status === 'done' && !isAnyAtWork
}

/** What the banner over a finished iteration says. */
export function nextIterationNote(
  project: LoopingProject & { stages: readonly Pick<Stage, 'number' | 'name'>[] },
  openBacklog: number,
): { title: string; body: string } {
  const firstNumber = restartOf(project.loop, project.stages)
  const firstStage = project.stages.find(({ number }) => number === firstNumber)
  const where = firstStage ? `${pad2(firstNumber)} · ${firstStage.name}` : pad2(firstNumber)
  const items = openBacklog > 1 ? `the ${openBacklog} open backlog items` : 'the open backlog item'
  const backlog = openBacklog ? `, with ${items}` : ''
  return {
    title: `Iteration ${currentIteration(project)} is complete.`,
    body: `Iteration ${nextIteration(project)} starts again at ${where}${backlog}.`,
  }
}

const STATE_PHRASE: Partial<Record<Project['state'], string>> = {
  waiting_approval: 'waiting approval',
  failed: 'failed',
}

type UnfinishedProject = Pick<Project, 'currentStage'> & {
  stages: readonly (Pick<Stage, 'status' | 'carried' | 'halt'> & { kind?: Stage['kind'] })[]
}

/** What an iteration that isn't over is doing. Between two stages and before the first, nothing runs. */
function unfinishedPhrase({ stages, currentStage }: UnfinishedProject): string {
  if (stages.some(({ status }) => status === 'running' || status === 'queued')) return 'running'
  // A stage that was carried over from an earlier iteration is done from the start.
  const isNew = stages.every(({ status, carried }) => status === 'not_started' || carried)
  return isNew ? 'not started' : `stage ${pad2(currentStage)} is next`
}

/** What the current iteration is doing, as "running", "paused" or "stage 07 is next". */
export function iterationPhrase(project: Pick<Project, 'paused' | 'state'> & UnfinishedProject): string {
  if (project.paused) return 'paused'
  if (project.state === 'in_production') return uncapitalized(endOf(project.stages.at(-1)))
  const failed = project.stages.filter(({ status }) => status === 'failed')
  if (project.state === 'failed' && failed.length && failed.every(isInterrupted)) return 'interrupted'
  return STATE_PHRASE[project.state] ?? unfinishedPhrase(project)
}

type PhaseTone = 'danger' | 'warning' | 'accent' | 'success' | 'neutral'

/** How many of the phase's stages are done. The tone is that of the stage which most needs somebody's attention. */
export function phaseProgress(
  phase: Pick<LoopPhase, 'stages'>,
  stages: readonly Pick<Stage, 'number' | 'status' | 'waitsFor' | 'halt'>[],
): { done: number; total: number; tone: PhaseTone } {
  const phaseStages = stages.filter(({ number }) => phase.stages.includes(number))
  const done = doneStages(phaseStages)
  const total = phaseStages.length

  const statuses = phaseStages.map(standingOf)
  const toneOfPhase = (): PhaseTone => {
    if (statuses.includes('failed')) return 'danger'
    if (statuses.includes('needs_review') || statuses.includes('interrupted')) return 'warning'
    if (statuses.includes('running') || statuses.includes('queued')) return 'accent'
    return total > 0 && done === total ? 'success' : 'neutral'
  }
  return { done, total, tone: toneOfPhase() }
}

/** "05"; "06 – 09" */
export function stageSpan(numbers: readonly number[]): string {
  if (!numbers.length) return '—'
  const first = Math.min(...numbers)
  const last = Math.max(...numbers)
  return first === last ? pad2(first) : `${pad2(first)} – ${pad2(last)}`
}

const ENDINGS: Partial<Record<Intl.LDMLPluralRule, string>> = { one: 'st', two: 'nd', few: 'rd' }
const ordinals = new Intl.PluralRules('en', { type: 'ordinal' })

/** "2nd" */
export function ordinal(number: number): string {
  const whole = Math.trunc(number)
  return `${whole}${ENDINGS[ordinals.select(Math.abs(whole))] ?? 'th'}`
}
