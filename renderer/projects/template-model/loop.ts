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

/** The phase of a stage whose kind this version doesn't know, and of stages that are in no phase. */
const FALLBACK_PHASE = 'Build'
const phaseNameOfKind = (kind: StageKind) => traitsOf(kind)?.phase ?? FALLBACK_PHASE

export const newPhaseId = () => freshId('phs')

/** After a failure, the loop waits for somebody to decide. */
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
  const reentryIndex = stages.findIndex(({ id }) => id === loop.reentryStageId)
  if (reentryIndex < 0) return null
  const firstOnlyIds = firstIterationIds(loop, stages)
  return stages.slice(reentryIndex).find(({ id }) => !firstOnlyIds.includes(id))?.id ?? null
}

/** The stage that takes up what has been collected for the next iteration. */
export function backlogStageId(loop: TemplateLoop, stages: Stages): string {
  const firstOnlyIds = firstIterationIds(loop, stages)
  const features = stages.find(({ id, kind }) => kind === 'features' && !firstOnlyIds.includes(id))
  return features?.id ?? iterationStartId(loop, stages) ?? loop.reentryStageId
}

export const phaseOf = (loop: TemplateLoop | null, stageId: string) =>
  loop?.phases.find(phase => phase.stageIds.includes(stageId)) ?? null

export function nextPhaseOf({ phases }: TemplateLoop, phaseId: string): LoopPhase | null {
  const index = phases.findIndex(({ id }) => id === phaseId)
  return (index >= 0 && phases[index + 1]) || null
}

export const returnPathCount = (loop: TemplateLoop | null) =>
  loop?.phases.filter(phase => phase.onFailure.action === 'return').length ?? 0

/** What happens after a phase: the gate of its last stage. */
export const phaseGate = (phase: LoopPhase, stages: Stages): GateMode | null =>
  stages.find(({ id }) => id === phase.stageIds.at(-1))?.gate ?? null

export const approvalCountOfPhases = (stages: Stages, loop: TemplateLoop) =>
  loop.phases.filter(phase => phaseGate(phase, stages) === 'approval').length

// ── Making loops ─────────────────────────────────────────────────────────────────────────────────────────────────

/** The loop that a template gets first: each stage in the usual phase of its kind, and back to the first stage at the end. */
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

function defaultFailureRule({ stageIds }: LoopPhase, stages: Stages): FailureRule {
  const startIndex = stages.findIndex(({ id }) => id === stageIds[0])
  const kinds = stages.slice(startIndex, startIndex + stageIds.length).map(({ kind }) => kind)
  const returnKind = kindToReturnTo(kinds)
  const returnStage = stages.slice(0, startIndex).findLast(({ kind }) => kind === returnKind)
  if (!returnStage) return { ...pause }
  return { action: 'return', returnToStageId: returnStage.id, maxAttempts: PHASE_DEFAULT_ATTEMPTS }
}

/**
 * To which earlier stage a phase with stages of these kinds returns when it fails: tests send the work back to the
 * implementation, unless that is in the same phase, and deployments to the tests. Null: the phase pauses.
 */
function kindToReturnTo(kinds: readonly StageKind[]): StageKind | null {
  if (kinds.includes('testing')) return kinds.includes('implementation') ? null : 'implementation'
  const hasDeployment = kinds.some(kind => phaseNameOfKind(kind) === 'Deploy')
  return hasDeployment ? 'testing' : null
}

/**
 * The same loop over these stages, made sound: every stage in exactly one phase, the phases in the order of the stages,
 * and nothing that refers to a stage that isn't there. Empty phases keep their places.
 */
export function normalizeLoop(loop: TemplateLoop, stages: Stages): TemplateLoop {
  const ids = new Set(stages.map(({ id }) => id))
  const firstStage = stages[0]?.id ?? ''
  const existingId = (id: string | null | undefined) => (id != null && ids.has(id) ? id : null)

  return withFirstIteration(
    {
      ...loop,
      reentryStageId: existingId(loop.reentryStageId) ?? firstStage,
      trigger: loop.trigger === 'manual' ? 'manual' : 'production_approval',
      carryOver: loop.carryOver === 'none' ? 'none' : 'approved_artifacts',
      phases: arrangePhases(loop.phases, stages).map(phase => ({
        ...phase,
        onFailure: soundRule(phase.onFailure, existingId),
      })),
    },
    stages,
  )
}

/** Divides the stages, in their order, among the phases. Each stage goes to the phase that names it, if it still can. */
function arrangePhases(loopPhases: readonly LoopPhase[], stages: Stages): LoopPhase[] {
  const phases = loopPhases.length || !stages.length ? loopPhases : [newPhase(FALLBACK_PHASE)]
  const phaseByStageId = new Map(phases.flatMap(phase => phase.stageIds.map(id => [id, phase] as const)))

  // Lists the phases in the order in which their first stages come.
  const stageIdsByPhase = new Map<LoopPhase, string[]>()
  let currentPhase = phases[0]!
  for (const { id } of stages) {
    const phase = phaseByStageId.get(id) ?? currentPhase
    // A phase that has ended doesn't begin again: its later stages go to the current phase.
    if (phase !== currentPhase && !stageIdsByPhase.has(phase)) currentPhase = phase
    stageIdsByPhase.set(currentPhase, [...(stageIdsByPhase.get(currentPhase) ?? []), id])
  }

  // Empty phases keep their places. The others take the remaining places in their new order.
  const filledPhases = [...stageIdsByPhase].map(([phase, stageIds]) => ({ ...phase, stageIds }))
  return phases.map(phase =>
    stageIdsByPhase.has(phase) ? filledPhases.shift()! : { ...phase, stageIds: [] },
  )
}

function soundRule(rule: FailureRule, existingId: (id: FailureRule['returnToStageId']) => string | null) {
  if (rule.action !== 'return') return { ...pause, action: rule.action }
  const attempts = Math.round(Number(rule.maxAttempts)) || PHASE_DEFAULT_ATTEMPTS
  return {
    action: rule.action,
    returnToStageId: existingId(rule.returnToStageId),
    maxAttempts: Math.min(PHASE_MAX_ATTEMPTS, Math.max(1, attempts)),
  }
}
