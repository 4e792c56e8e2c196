/** Stage 02: an agent proposes features from the approved SPEC, and the user decides which of them are built. */
import { useRef, useState } from 'react'
import type { DecidedFeature, Stage02Inputs } from '../../../main/stages/definition/features/records'
import type { ChangeRequest } from '../../library/comments'
import { useDraft } from '../../ui/data'
import { StageActionsGuard, useStageAccess } from '../../ui/session'
import {
  CarriedBanner,
  FailedElsewhere,
  isShown,
  Panes,
  SentBack,
  StageLoading,
  StagePage,
  useAutoStart,
  useFeedbackDraft,
} from '../common'
import { Actions02 } from './actions'
import { FeatureDialog } from './dialog/feature-dialog'
import { Header02 } from './header'
import { InputsPanel } from './inputs/inputs-panel'
import { FeaturesPanel } from './list/features-panel'
import styles from './stage02-screen.module.css'
import { type LoadedStage02, useStage02 } from './use-stage02'

/**
 * Shows stage 02 of one project, with a loading view until its state can be shown. `Loaded` then
 * holds what the user is in the middle of: the draft of the inputs, the feedback and the open
 * dialog. It works out once what may be edited or regenerated and hands that to the top bar, both
 * panes and the dialog, so that they agree. Its buttons, the banner and comments on the document
 * all lead to `handle.generate` with the current draft, and differ only in the feedback they add.
 */
export function Stage02Screen({ projectId }: { projectId: string }) {
  const handle = useStage02(projectId)
  useAutoStart(
    handle,
    ({ phase }) => phase === 'not_started',
    ({ inputs }) => handle.generate(inputs),
  )
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

/** The inputs as the user is changing them. The draft is dropped once the stage has other inputs than it began with. */
function useInputsDraft(projectId: string, inputs: Stage02Inputs) {
  // The text serves as the identity of the saved inputs. A new object with the same values gives
  // the same text, so reloading the state doesn’t cost the user their draft.
  const from = JSON.stringify(inputs)
  const [typed, setTyped] = useDraft<{ from: string; inputs: Stage02Inputs } | null>(
    `stage02:${projectId}:inputs`,
    null,
  )
  // A draft begun while `targetRelease` was 'v1' no longer matches once the saved inputs say 'v2',
  // and the saved ones are shown instead.
  const draft = typed?.from === from ? typed.inputs : inputs
  // `next` is the complete set of inputs, not a partial change. Each change stores the present
  // `from` with it, which ties the draft to the inputs it was made on.
  return [draft, (next: Stage02Inputs) => setTyped({ from, inputs: next })] as const
}

function Loaded({ handle }: { handle: LoadedStage02 }) {
  const { state, busy, remembered } = handle
  const { projectId, phase, working, features, stage, run, product, productName } = state
  const { canRun } = useStageAccess()
  const [draft, setDraft] = useInputsDraft(projectId, state.inputs)
  // A failed run gives its feedback back to the field. While the view is only remembered, the run may have been repeated since.
  const lastRun = remembered ? null : run
  const [feedback, setFeedback] = useFeedbackDraft(`stage02:${projectId}`, lastRun, working)
  // Shared with the inputs panel, so that `regenerate` can move the cursor to the field.
  const feedbackField = useRef<HTMLTextAreaElement>(null)
  /** The feature in the open dialog. `row` is null for a new one. */
  const [dialog, setDialog] = useState<{ row: DecidedFeature | null } | null>(null)

  const stale = phase === 'approved' && stage.stale
  // A list in review can be regenerated at any time, an approved one only once it is stale. With
  // no features this is false in any phase, since the first list comes from `generate`.
  const canRegenerate = features.length > 0 && (phase === 'review' || stale)
  // Also open before the first run, when `canRegenerate` is still false. Otherwise the inputs can
  // be edited just when a new run could use them.
  const canEditInputs = canRun && !busy && (phase === 'not_started' || canRegenerate)
  // Narrower than the rule for the inputs: a stale approved list can be regenerated, but its
  // features can’t be edited while the phase is 'approved'.
  const canEditList = canRun && !busy && phase === 'review'

  // Instructions that equal the saved ones have been sent already, so they count as empty here.
  const newInstructions = draft.instructions === state.inputs.instructions ? '' : draft.instructions
  // With neither text the join gives a lone line break, which `trim` turns into the empty string.
  const unsent = [newInstructions, feedback].join('\n').trim()

  const generate = () => void handle.generate(draft)
  const regenerate = async () => {
    // Blank feedback starts no run; the cursor goes to the field instead.
    if (!feedback.trim()) return feedbackField.current?.focus()
    // The field is cleared only after a truthy answer, so the text survives a run that didn’t
    // start.
    if (await handle.generate(draft, feedback)) setFeedback('')
  }

  // Gives the reason that keeps comments from being sent, or null when nothing does. `busy` is
  // asked first because `canRegenerate` doesn’t take it into account.
  function whyNoChanges(): string | null {
    if (busy) return 'The agent is working on this stage.'
    return canRegenerate ? null : 'Available while the feature list is in review.'
  }
  /** How comments on the document are sent to the agent as a request for changes. */
  const changeRequest: ChangeRequest | null = product && {
    projectId,
    stageNumber: stage.number,
    afterRun: run?.number ?? null,
    // The comments go in the place of the feedback. What is typed in the feedback field is neither
    // sent with them nor cleared.
    send: text => handle.generate(draft, text),
    unavailable: whyNoChanges(),
  }

  return (
    <>
      <StagePage
        handle={handle}
        actions={
          <StageActionsGuard badge passthrough={phase === 'approved'}>
            <Actions02
              handle={handle}
              canRegenerate={canRegenerate}
              onGenerate={generate}
              onRegenerate={regenerate}
              unsent={unsent}
            />
          </StageActionsGuard>
        }
        head={<Header02 state={state} />}
        goOn={handle.retry}
        notices={
          <>
            <FailedElsewhere state={state} />
            <SentBack state={state} />
            <CarriedBanner
              stage={stage}
              artifactName={productName}
              busy={busy || !canRun}
              onRegenerate={text => void handle.generate(draft, text)}
            />
          </>
        }
      >
        <Panes className={styles.panes}>
          <InputsPanel
            state={state}
            draft={draft}
            onDraft={setDraft}
            feedback={feedback}
            onFeedback={setFeedback}
            feedbackField={feedbackField}
            editable={canEditInputs}
            canRegenerate={canRegenerate}
          />
          <FeaturesPanel
            handle={handle}
            editable={canEditList}
            onGenerate={generate}
            onOpen={row => setDialog({ row })}
            onAdd={() => setDialog({ row: null })}
            changeRequest={changeRequest}
          />
        </Panes>
      </StagePage>
      {dialog && (
        <FeatureDialog
          draftKey={projectId}
          row={dialog.row}
          rows={features}
          editable={canEditList}
          onSave={handle.save}
          onClose={() => setDialog(null)}
        />
      )}
    </>
  )
}
