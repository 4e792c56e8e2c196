/** What there is to know of a project's loop: its iteration, its phases, and how far it has come. */
import { restartOf } from '../../../../common/iterations'
import { shownStatus } from '../../../../common/whose-turn'
import type { LoopPhase, Project, ProjectLoop, Stage } from '../../../../main/session/records'
import { pad2 } from '../../../ui/format/numbers'
import { endOf } from '../../../ui/format/stages'
import { uncapitalized } from '../../../ui/format/text'

/** The phase that closes every loop after its own phases. */
export const MAINTAIN_NAME = 'Maintain'

type Looping = Pick<Project, 'pipelineKind' | 'loop' | 'iteration'>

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

type Shipping = Looping & { stages: readonly Pick<Stage, 'number' | 'status'>[] }

/** The last stage has shipped, and nothing is at work any more. */
export function canStartNextIteration(project: Shipping | null | undefined): boolean {
  if (!isLoopProject(project) || !project.stages.length) return false
  const last = project.stages.reduce((latest, stage) => (stage.number > latest.number ? stage : latest))
  return (
    last.status === 'done' &&
    project.stages.every(({ status }) => status !== 'queued' && status !== 'running')
  )
}

/** What the banner over a finished iteration says. */
export function nextIterationNote(
  project: Looping & { stages: readonly Pick<Stage, 'number' | 'name'>[] },
  openBacklog: number,
): { title: string; body: string } {
  const reentry = restartOf(project.loop, project.stages)
  const stage = project.stages.find(({ number }) => number === reentry)
  const where = stage ? `${pad2(reentry)} · ${stage.name}` : pad2(reentry)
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

type Going = Pick<Project, 'currentStage'> & {
  stages: readonly (Pick<Stage, 'status' | 'carried'> & { kind?: Stage['kind'] })[]
}

/** What an iteration that isn't over is at: it also waits between two stages, and before the first. */
function goingPhrase({ stages, currentStage }: Going): string {
  const isAny = (...statuses: Stage['status'][]) => stages.some(({ status }) => statuses.includes(status))
  if (isAny('running', 'queued')) return 'running'
  // What was carried over from an earlier iteration is done without anybody having begun.
  const isNew = stages.every(({ status, carried }) => status === 'not_started' || carried)
  return isNew ? 'not started' : `stage ${pad2(currentStage)} is next`
}

export function iterationPhrase(project: Pick<Project, 'paused' | 'state'> & Going): string {
  if (project.paused) return 'paused'
  if (project.state === 'in_production') return uncapitalized(endOf(project.stages.at(-1)))
  return STATE_PHRASE[project.state] ?? goingPhrase(project)
}

type PhaseTone = 'danger' | 'warning' | 'accent' | 'success' | 'neutral'

/** The worst that is going on in the phase. */
export function phaseProgress(
  phase: Pick<LoopPhase, 'stages'>,
  stages: readonly Pick<Stage, 'number' | 'status' | 'waitsFor'>[],
): { done: number; total: number; tone: PhaseTone } {
  const own = stages.filter(({ number }) => phase.stages.includes(number))
  const some = (...statuses: Stage['status'][]) => own.some(stage => statuses.includes(shownStatus(stage)))
  const done = doneStages(own)
  const total = own.length
  const tones: [boolean, PhaseTone][] = [
    [some('failed'), 'danger'],
    [some('needs_review'), 'warning'],
    [some('running', 'queued'), 'accent'],
    [total > 0 && done === total, 'success'],
  ]
  return { done, total, tone: tones.find(([holds]) => holds)?.[1] ?? 'neutral' }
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
