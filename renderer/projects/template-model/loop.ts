/**
 * The loop of a template: its phases, each a stretch of the stages with a rule for failure, and where the next iteration
 * begins. Whatever was edited, imported or loaded becomes sound in `normalizeLoop`.
 */
import { firstIterationIds, PHASE_DEFAULT_ATTEMPTS, PHASE_MAX_ATTEMPTS } from '../../../common/pipelines'
import { traitsOf } from '../../../common/stage-kinds'
import type {
  GateMode,
  StageKind,
  TemplateLoop,
  TemplateLoopPhase,
  TemplateStage,
} from '../../../main/session/records'
import { carryOverOf, withFirstIteration } from './first-iteration'
import { freshId } from './stage-catalog'

export type LoopPhase = TemplateLoopPhase
export type FailureRule = LoopPhase['onFailure']
type Stages = readonly TemplateStage[]

export const PHASE_ATTEMPT_OPTIONS = [1, 2, 3, 4, 5] as const

const FALLBACK_PHASE = 'Build'
export const phaseNameOfKind = (kind: StageKind) => traitsOf(kind)?.phase ?? FALLBACK_PHASE

export const newPhaseId = () => freshId('phs')

export const pause: Readonly<FailureRule> = { action: 'pause', returnToStageId: null, maxAttempts: null }

export const newPhase = (name: string, stageIds: string[] = []): LoopPhase => ({
  id: newPhaseId(),
  name,
  stageIds,
  onFailure: { ...pause },
})

// ── What a loop says ─────────────────────────────────────────────────────────────────────────────────────────────

/** Where an iteration after the first really begins; null when no stage is left for it. */
export function iterationStartId(loop: TemplateLoop, stages: Stages): string | null {
  const reentry = stages.findIndex(({ id }) => id === loop.reentryStageId)
  if (reentry < 0) return null
  const onlyFirst = firstIterationIds(loop, stages)
  return stages.slice(reentry).find(({ id }) => !onlyFirst.includes(id))?.id ?? null
}

/** The stage that takes up what has been collected for the next iteration. */
export function backlogStageId(loop: TemplateLoop, stages: Stages): string {
  const onlyFirst = firstIterationIds(loop, stages)
  const features = stages.find(({ id, kind }) => kind === 'features' && !onlyFirst.includes(id))
  return features?.id ?? iterationStartId(loop, stages) ?? loop.reentryStageId
}

export const phaseOf = (loop: TemplateLoop | null, stageId: string) =>
  loop?.phases.find(phase => phase.stageIds.includes(stageId)) ?? null

export function nextPhaseOf({ phases }: TemplateLoop, phaseId: string): LoopPhase | null {
  const at = phases.findIndex(({ id }) => id === phaseId)
  return (at >= 0 && phases[at + 1]) || null
}

export const returnPathCount = (loop: TemplateLoop | null) =>
  loop?.phases.filter(phase => phase.onFailure.action === 'return').length ?? 0

/** What happens after a phase: the gate of its last stage. */
export const phaseGate = (phase: LoopPhase, stages: Stages): GateMode | null =>
  stages.find(({ id }) => id === phase.stageIds.at(-1))?.gate ?? null

export const approvalCountOfPhases = (stages: Stages, loop: TemplateLoop) =>
  loop.phases.filter(phase => phaseGate(phase, stages) === 'approval').length

// ── Making loops ─────────────────────────────────────────────────────────────────────────────────────────────────

export function defaultLoopFor(stages: Stages): TemplateLoop {
  const phases: LoopPhase[] = []
  for (const { id, kind } of stages) {
    const name = phaseNameOfKind(kind)
    // No name comes twice: a stage whose usual phase is over stays in the one that is open.
    if (phases.some(phase => phase.name === name)) phases.at(-1)!.stageIds.push(id)
    else phases.push(newPhase(name, [id]))
  }
  const firstIterationStageIds = firstIterationIds({ carryOver: 'approved_artifacts' }, stages)
  return {
    reentryStageId: stages[0]?.id ?? '',
    trigger: 'production_approval',
    carryOver: carryOverOf(firstIterationStageIds),
    firstIterationStageIds,
    phases: phases.map(phase => ({ ...phase, onFailure: defaultFailureRule(phase, stages) })),
  }
}

/** Tests send the work back to whoever built it, deployments to the tests. */
function defaultFailureRule({ stageIds }: LoopPhase, stages: Stages): FailureRule {
  const start = stages.findIndex(({ id }) => id === stageIds[0])
  const kinds = stages.slice(start, start + stageIds.length).map(({ kind }) => kind)
  const tests = kinds.includes('testing')
  const deploys = kinds.some(kind => phaseNameOfKind(kind) === 'Deploy')
  const target = tests
    ? !kinds.includes('implementation') && 'implementation'
    : deploys && ('testing' as const)
  const back = stages.slice(0, start).findLast(({ kind }) => kind === target)
  return back
    ? { action: 'return', returnToStageId: back.id, maxAttempts: PHASE_DEFAULT_ATTEMPTS }
    : { ...pause }
}

/**
 * The same loop over these stages, made sound: every stage in exactly one phase, the phases in the order of the stages,
 * and nothing that refers to a stage that isn't there. Empty phases keep their places.
 */
export function normalizeLoop(loop: TemplateLoop, stages: Stages): TemplateLoop {
  const ids = new Set(stages.map(({ id }) => id))
  const firstStage = stages[0]?.id ?? ''
  const known = (id: string | null | undefined) => (id != null && ids.has(id) ? id : null)
  return withFirstIteration(
    {
      ...loop,
      reentryStageId: known(loop.reentryStageId) ?? firstStage,
      trigger: loop.trigger === 'manual' ? 'manual' : 'production_approval',
      carryOver: loop.carryOver === 'none' ? 'none' : 'approved_artifacts',
      phases: arrangePhases(loop.phases, stages).map(phase => ({
        ...phase,
        onFailure: soundRule(phase.onFailure, known),
      })),
    },
    stages,
  )
}

function arrangePhases(given: readonly LoopPhase[], stages: Stages): LoopPhase[] {
  const phases = given.length || !stages.length ? given : [newPhase(FALLBACK_PHASE)]
  const wanted = new Map(phases.flatMap(phase => phase.stageIds.map(id => [id, phase] as const)))

  // Filled in the order in which the phases begin.
  const filled = new Map<LoopPhase, string[]>()
  let current = phases[0]!
  for (const { id } of stages) {
    const phase = wanted.get(id) ?? current
    // A phase that has ended doesn't begin again.
    if (phase !== current && !filled.has(phase)) current = phase
    filled.set(current, [...(filled.get(current) ?? []), id])
  }
  const inOrder = [...filled].map(([phase, stageIds]) => ({ ...phase, stageIds }))
  return phases.map(phase => (filled.has(phase) ? inOrder.shift()! : { ...phase, stageIds: [] }))
}

function soundRule(rule: FailureRule, known: (id: FailureRule['returnToStageId']) => string | null) {
  if (rule.action !== 'return') return { ...pause, action: rule.action }
  const attempts = Math.round(Number(rule.maxAttempts)) || PHASE_DEFAULT_ATTEMPTS
  return {
    action: rule.action,
    returnToStageId: known(rule.returnToStageId),
    maxAttempts: Math.min(PHASE_MAX_ATTEMPTS, Math.max(1, attempts)),
  }
}
