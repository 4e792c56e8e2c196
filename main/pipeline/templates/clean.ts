// Turns what the template editor sends into what the pipeline service takes. Whatever can't be chosen is replaced by
// the usual value, and the mode of a stage becomes a part of its id.

import { randomUUID } from 'node:crypto'
import {
  CARRY_OVERS,
  FAILURE_ACTIONS,
  LOOP_TRIGGERS,
  PHASE_DEFAULT_ATTEMPTS,
  PHASE_MAX_ATTEMPTS,
  STAGE_MAX_ATTEMPTS,
} from '../../../common/pipelines'
import { GATE_MODES } from '../../../common/stage-kinds'
import { idWithMode, validMode } from '../../../common/stage-modes'
import { fail, ok, type Result } from '../../core/result'
import type { TemplateInput, TemplateLoop, TemplateLoopPhase, TemplateStage } from '../../session/records'

/** What has arrived for a record of this form: any field may be missing, or have another type. */
type Sent<T> = { [K in keyof T]?: unknown } | null | undefined

/** From the ids that the editor uses for stages to those that they are stored with. */
type Ids = Map<unknown, string>

/** Makes a template of what the editor has sent. */
export function clean(input: Sent<TemplateInput>): Result<TemplateInput> {
  const name = text(input?.name)
  if (!name) return fail('validation_failed', 'Give the template a name.')
  const ids: Ids = new Map()
  const stages = list<Sent<TemplateStage>>(input?.stages).map(stage => cleanStage(stage, ids))
  const kind = input?.kind === 'loop' ? 'loop' : 'linear'
  return ok({
    name,
    description: text(input?.description),
    isDefault: Boolean(input?.isDefault),
    kind,
    loop: kind === 'loop' ? cleanLoop(input?.loop as Sent<TemplateLoop>, ids) : null,
    stages,
  })
}

function cleanStage(stage: Sent<TemplateStage>, ids: Ids): TemplateStage {
  const kind = stage?.kind as TemplateStage['kind']
  const mode = validMode(kind, stage?.mode)
  const editorId = text(stage?.id) || `stg_${randomHex(20)}`
  const id = idWithMode(editorId, mode)
  ids.set(editorId, id)
  return {
    id,
    kind,
    name: text(stage?.name),
    artifactName: text(stage?.artifactName),
    tools: [...new Set(list<string>(stage?.tools))],
    gate: oneOf(GATE_MODES, stage?.gate),
    maxAttempts: within(STAGE_MAX_ATTEMPTS, Number(stage?.maxAttempts) || 1),
    mode,
  }
}

function cleanLoop(loop: Sent<TemplateLoop>, ids: Ids): TemplateLoop | null {
  if (!loop) return null
  const storedIds = (stageIds: unknown) => list(stageIds).flatMap(id => ids.get(id) ?? [])
  // Undefined: nobody has chosen them, and the kinds of the stages decide.
  const firstIterationStageIds = Array.isArray(loop.firstIterationStageIds)
    ? [...new Set(storedIds(loop.firstIterationStageIds))]
    : undefined
  const [firstStage = ''] = ids.values()
  // `carryOver` is about the documents of these stages. Without any, there is nothing to carry over.
  const carriesNothing = firstIterationStageIds?.length === 0
  return {
    reentryStageId: ids.get(loop.reentryStageId) ?? firstStage,
    trigger: oneOf(LOOP_TRIGGERS, loop.trigger),
    carryOver: carriesNothing ? 'none' : oneOf(CARRY_OVERS, loop.carryOver),
    ...(firstIterationStageIds && { firstIterationStageIds }),
    phases: list<Sent<TemplateLoopPhase>>(loop.phases).map((phase, index) => ({
      id: text(phase?.id) || `phs_${index + 1}_${randomHex(12)}`,
      name: text(phase?.name),
      stageIds: storedIds(phase?.stageIds),
      onFailure: cleanRule(phase?.onFailure as Sent<TemplateLoopPhase['onFailure']>, ids),
    })),
  }
}

/** What happens when a phase of the loop fails. */
function cleanRule(rule: Sent<TemplateLoopPhase['onFailure']>, ids: Ids): TemplateLoopPhase['onFailure'] {
  const action = oneOf(FAILURE_ACTIONS, rule?.action)
  if (action !== 'return') return { action, returnToStageId: null, maxAttempts: null }
  const attempts = Number(rule?.maxAttempts ?? PHASE_DEFAULT_ATTEMPTS)
  return {
    action,
    returnToStageId: ids.get(rule?.returnToStageId) ?? null,
    maxAttempts: within(PHASE_MAX_ATTEMPTS, Number.isFinite(attempts) ? attempts : PHASE_DEFAULT_ATTEMPTS),
  }
}

const text = (value: unknown): string => String(value ?? '').trim()

const list = <T = unknown>(value: unknown): T[] => (Array.isArray(value) ? value : [])

/** The value if it is allowed, else the first allowed one. */
const oneOf = <T>(allowed: readonly [T, ...T[]], value: unknown): T =>
  allowed.find(each => each === value) ?? allowed[0]

const within = (most: number, attempts: number): number => Math.min(most, Math.max(1, Math.round(attempts)))

const randomHex = (digits: number): string => randomUUID().replaceAll('-', '').slice(0, digits)
