/** Stage 02 as its screen sees it, and everything that can be asked of it. */
import type { FeatureDecision, Stage02Inputs } from '../../../main/stages/definition/features/records'
import { type Shown, useStageView } from '../common'

export function useStage02(projectId: string) {
  const bridge = () => window.plovin!.stage02
  const { act, submit, ...handle } = useStageView('features', bridge, projectId)
  return {
    ...handle,
    generate: (inputs: Stage02Inputs, feedback?: string) =>
      act(() => bridge().generate(projectId, inputs, feedback)),
    /** Nothing on the screen waits for the answer but an approval. */
    decide: (decision: FeatureDecision) => act(() => bridge().decide(projectId, decision), { quiet: true }),
    /** For the dialog, which says itself why a decision was refused: answers with the refusal, or null. */
    save: (decision: FeatureDecision) => submit(() => bridge().decide(projectId, decision), { quiet: true }),
    retry: () => act(() => bridge().retry(projectId)),
    /** `mark` stands for what the user saw: when there is something newer, the approval is refused. */
    approve: (mark: string) => act(() => bridge().approve(projectId, mark)),
    cancel: () => void bridge().cancel(projectId),
  }
}

export type LoadedStage02 = Shown<ReturnType<typeof useStage02>>
