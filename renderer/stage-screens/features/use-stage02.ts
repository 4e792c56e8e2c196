/** Stage 02 as its screen sees it, and everything that can be asked of it. */
import type { Failure } from '../../../main/core/result'
import type {
  FeatureDecision,
  Stage02Inputs,
  Stage02View,
} from '../../../main/stages/definition/features/records'
import { type Shown, type StageHandle, useStageView } from '../common'

interface Stage02Handle extends StageHandle<Stage02View> {
  generate: (inputs: Stage02Inputs, feedback?: string) => Promise<boolean>
  /** The list shows the decision at once, and takes it back when it can’t be kept. */
  decide: (decision: FeatureDecision) => Promise<boolean>
  /** For the dialog: why the decision was refused, or null. */
  save: (decision: FeatureDecision) => Promise<Failure | null>
  retry: () => Promise<boolean>
  /** What the mark stands for. */
  approve: (mark: string) => Promise<boolean>
  cancel: () => void
}

export function useStage02(projectId: string): Stage02Handle {
  const bridge = () => window.plovin!.stage02
  const { act, submit, ...handle } = useStageView('features', bridge, projectId)
  return {
    ...handle,
    generate: (inputs, feedback) => act(() => bridge().generate(projectId, inputs, feedback)),
    decide: decision => act(() => bridge().decide(projectId, decision), true),
    save: decision => submit(() => bridge().decide(projectId, decision), true),
    retry: () => act(() => bridge().retry(projectId)),
    approve: mark => act(() => bridge().approve(projectId, mark)),
    cancel: () => void bridge().cancel(projectId),
  }
}

export type LoadedStage02 = Shown<Stage02Handle>
