/** What the template editor does to a draft. Each edit gives a new draft, and the same one when there is nothing to do. */
import { PHASE_DEFAULT_ATTEMPTS } from '../../../common/pipelines'
import type { TemplateLoop, TemplateStage } from '../../../main/session/records'
import { copyStage, type TemplateDraft } from './draft'
import { returnCandidates } from './draft-problem'
import { defaultLoopFor, type LoopPhase, newPhase, newPhaseId, normalizeLoop } from './loop'
import { newStageId } from './stage-catalog'

type Stages = readonly TemplateStage[]

/** A template of its own, made like the given stages: none of their ids come along. */
export function newDraft(
  name: string,
  description: string,
  stages: Stages,
  loop: TemplateLoop | null = null,
): TemplateDraft {
  const renewed = new Map(stages.map(({ id }) => [id, newStageId()]))
  const copies = stages.map(stage => ({ ...copyStage(stage), id: renewed.get(stage.id)! }))
  return {
    id: null,
    name,
    description,
    isDefault: false,
    kind: loop ? 'loop' : 'linear',
    loop: loop && normalizeLoop(renewIds(loop, renewed), copies),
    stages: copies,
  }
}

function renewIds(loop: TemplateLoop, renewed: ReadonlyMap<string, string>): TemplateLoop {
  const all = (ids: readonly string[]) => ids.flatMap(id => renewed.get(id) ?? [])
  return {
    ...loop,
    reentryStageId: renewed.get(loop.reentryStageId) ?? '',
    firstIterationStageIds: loop.firstIterationStageIds && all(loop.firstIterationStageIds),
    phases: loop.phases.map(phase => ({
      id: newPhaseId(),
      name: phase.name,
      stageIds: all(phase.stageIds),
      onFailure: {
        ...phase.onFailure,
        returnToStageId: renewed.get(phase.onFailure.returnToStageId ?? '') ?? null,
      },
    })),
  }
}

/** The draft with other phases, and with its stages in another order when one is given. */
const rephased = (draft: TemplateDraft, phases: LoopPhase[], stages = draft.stages): TemplateDraft => ({
  ...draft,
  stages,
  loop: normalizeLoop({ ...draft.loop!, phases }, stages),
})

const phaseAt = (draft: TemplateDraft, phaseId: string) =>
  draft.loop?.phases.findIndex(({ id }) => id === phaseId) ?? -1

export function moveStageToPhase(draft: TemplateDraft, stageId: string, phaseId: string): TemplateDraft {
  const at = phaseAt(draft, phaseId)
  const stage = draft.stages.find(({ id }) => id === stageId)
  if (at < 0 || !stage || draft.loop!.phases[at]!.stageIds.includes(stageId)) return draft

  const phases = draft.loop!.phases.map(phase => ({
    ...phase,
    stageIds: phase.stageIds.filter(id => id !== stageId),
  }))
  const rest = draft.stages.filter(other => other !== stage)
  // After the phase's last stage; in an empty phase, after whatever comes before the phase.
  const before = phases[at]!.stageIds.length
    ? phases[at]!.stageIds
    : phases.slice(0, at).flatMap(phase => phase.stageIds)
  const after = rest.findLastIndex(({ id }) => before.includes(id))
  phases[at]!.stageIds.push(stageId)
  return rephased(draft, phases, rest.toSpliced(after + 1, 0, stage))
}

/** As it is typed and picked: what can't be is told when the template is saved. */
export function patchPhase(
  draft: TemplateDraft,
  phaseId: string,
  patch: Partial<Pick<LoopPhase, 'name' | 'onFailure'>>,
): TemplateDraft {
  if (phaseAt(draft, phaseId) < 0) return draft
  const phases = draft.loop!.phases.map(phase => (phase.id === phaseId ? { ...phase, ...patch } : phase))
  return { ...draft, loop: { ...draft.loop!, phases } }
}

/** To the stage just before the phase; nothing changes where there is none. */
export function addReturnPath(draft: TemplateDraft, phase: LoopPhase): TemplateDraft {
  const target = phase.stageIds.length ? returnCandidates(phase, draft.stages).at(-1) : undefined
  if (!target) return draft
  return patchPhase(draft, phase.id, {
    onFailure: { action: 'return', returnToStageId: target.id, maxAttempts: PHASE_DEFAULT_ATTEMPTS },
  })
}

/** The new phase stays empty for as long as nothing else changes the phases' stages. */
export function addPhase(draft: TemplateDraft, afterPhaseId: string | null = null) {
  const loop = draft.loop ?? defaultLoopFor(draft.stages)
  const phase = newPhase(`Phase ${loop.phases.length + 1}`)
  const after = loop.phases.findIndex(({ id }) => id === afterPhaseId)
  const phases = loop.phases.toSpliced(after < 0 ? loop.phases.length : after + 1, 0, phase)
  return {
    draft: { ...draft, kind: 'loop', loop: { ...loop, phases } } satisfies TemplateDraft,
    phaseId: phase.id,
  }
}

/** The phase's stages go to the one before it. */
export function removePhase(draft: TemplateDraft, phaseId: string): TemplateDraft {
  const at = phaseAt(draft, phaseId)
  const phases = draft.loop?.phases ?? []
  if (at < 0 || phases.length === 1) return draft
  const { stageIds } = phases[at]!
  const heir = phases[at - 1] ?? phases[1]
  return rephased(
    draft,
    phases.toSpliced(at, 1).map(phase => {
      if (phase !== heir) return phase
      return { ...phase, stageIds: at ? [...phase.stageIds, ...stageIds] : [...stageIds, ...phase.stageIds] }
    }),
  )
}

export function copyPhase(draft: TemplateDraft, phaseId: string): TemplateDraft {
  const at = phaseAt(draft, phaseId)
  if (at < 0) return draft
  const phase = draft.loop!.phases[at]!
  const originals = phase.stageIds.flatMap(id => draft.stages.find(stage => stage.id === id) ?? [])
  const copies = originals.map(stage => ({
    ...copyStage(stage),
    id: newStageId(),
    name: `${stage.name} copy`,
  }))
  const copy: LoopPhase = {
    id: newPhaseId(),
    name: `${phase.name} copy`,
    stageIds: copies.map(({ id }) => id),
    onFailure: { ...phase.onFailure },
  }
  const after = draft.stages.findLastIndex(({ id }) => phase.stageIds.includes(id))
  return rephased(
    draft,
    draft.loop!.phases.toSpliced(at + 1, 0, copy),
    draft.stages.toSpliced(after + 1, 0, ...copies),
  )
}

/** One place up (-1) or down (1), its stages with it. */
export function movePhase(draft: TemplateDraft, phaseId: string, delta: -1 | 1): TemplateDraft {
  const at = phaseAt(draft, phaseId)
  const neighbour = draft.loop?.phases[at + delta]
  if (at < 0 || !neighbour) return draft
  const phases = draft.loop!.phases.with(at + delta, draft.loop!.phases[at]!).with(at, neighbour)
  const order = phases.flatMap(phase => phase.stageIds)
  const place = ({ id }: TemplateStage) => order.indexOf(id)
  return rephased(
    draft,
    phases,
    draft.stages.toSorted((a, b) => place(a) - place(b)),
  )
}
