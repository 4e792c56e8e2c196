/** Stage 05 as its screen sees it, and everything that can be asked of it. */
import type { PlanApproval, PlanDecision } from '../../../main/stages/build/plan/records'
import { type Shown, useStageView } from '../common'

export function useStage05(projectId: string) {
  const bridge = () => window.plovin!.stage05
  const { act, submit, ...handle } = useStageView('phase_breakdown', bridge, projectId)
  return {
    ...handle,
    generate: (feedback?: string) => act(() => bridge().generate(projectId, feedback)),
    /** The plan shows the decision at once, and takes it back when it can’t be kept. */
    decide: (decision: PlanDecision) => act(() => bridge().decide(projectId, decision), { quiet: true }),
    /** For the dialog: why the decision was refused, or null. */
    save: (decision: PlanDecision) => submit(() => bridge().decide(projectId, decision), { quiet: true }),
    retry: () => act(() => bridge().retry(projectId)),
    /** What the mark stands for. Why it was refused, or null. */
    approve: (input: PlanApproval, mark: string) => submit(() => bridge().approve(projectId, input, mark)),
    cancel: () => void bridge().cancel(projectId),
  }
}

export type LoadedStage05 = Shown<ReturnType<typeof useStage05>>
