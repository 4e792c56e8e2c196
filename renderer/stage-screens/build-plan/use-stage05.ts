/** Stage 05 as its screen sees it, and everything that can be asked of it. */
import type { PlanApproval, PlanDecision } from '../../../main/stages/build/plan/records'
import { type Shown, useStageView } from '../common'

export function useStage05(projectId: string) {
  const bridge = () => window.plovin!.stage05
  const { act, submit, ...handle } = useStageView('phase_breakdown', bridge, projectId)
  return {
    ...handle,
    generate: (feedback?: string) => act(() => bridge().generate(projectId, feedback)),
    /** Changes the plan. `quiet`: the user can go on meanwhile, and only an approval waits until it is saved. */
    decide: (decision: PlanDecision) => act(() => bridge().decide(projectId, decision), { quiet: true }),
    /** For the dialog, which says itself why a decision was refused: answers with the refusal, or null. */
    save: (decision: PlanDecision) => submit(() => bridge().decide(projectId, decision), { quiet: true }),
    retry: () => act(() => bridge().retry(projectId)),
    /** `mark` stands for what the user saw. Answers with the refusal, as when there is something newer, or null. */
    approve: (input: PlanApproval, mark: string) => submit(() => bridge().approve(projectId, input, mark)),
    cancel: () => void bridge().cancel(projectId),
  }
}

export type LoadedStage05 = Shown<ReturnType<typeof useStage05>>
