/** Stage 05 as its screen sees it, and everything that can be asked of it. */
import type { Failure } from '../../../main/core/result'
import type { PlanApproval, PlanDecision, Stage05View } from '../../../main/stages/build/plan/records'
import { type Shown, type StageActions, type StageHandle, useStageView } from '../common'

interface Stage05Handle extends StageHandle<Stage05View>, Pick<StageActions<Stage05View>, 'tell'> {
  generate: (feedback?: string) => Promise<boolean>
  /** The plan shows the decision at once, and takes it back when it can’t be kept. */
  decide: (decision: PlanDecision) => Promise<boolean>
  /** For the dialog: why the decision was refused, or null. */
  save: (decision: PlanDecision) => Promise<Failure | null>
  retry: () => Promise<boolean>
  /** What the mark stands for. Why it was refused, or null. */
  approve: (input: PlanApproval, mark: string) => Promise<Failure | null>
  cancel: () => void
}

export function useStage05(projectId: string): Stage05Handle {
  const bridge = () => window.plovin!.stage05
  const { act, submit, ...handle } = useStageView('phase_breakdown', bridge, projectId)
  return {
    ...handle,
    generate: feedback => act(() => bridge().generate(projectId, feedback)),
    decide: decision => act(() => bridge().decide(projectId, decision), true),
    save: decision => submit(() => bridge().decide(projectId, decision), true),
    retry: () => act(() => bridge().retry(projectId)),
    approve: (input, mark) => submit(() => bridge().approve(projectId, input, mark)),
    cancel: () => void bridge().cancel(projectId),
  }
}

export type LoadedStage05 = Shown<Stage05Handle>
