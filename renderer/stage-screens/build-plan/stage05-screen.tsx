/** Stage 05: an agent proposes the phases in which the approved features are built, and the user rearranges them. */
import { useState } from 'react'
import type { CuratedPhase, PlanApproval } from '../../../main/stages/build/plan/records'
import type { ChangeRequest } from '../../library/comments'
import { StageActionsGuard, useStageAccess } from '../../ui/session'
import {
  CarriedBanner,
  FailedElsewhere,
  Freezable,
  isShown,
  type MarkShown,
  Middle,
  Panes,
  SentBack,
  StageLoading,
  StagePage,
  useAutoStart,
} from '../common'
import { Actions05 } from './actions'
import { PhaseColumns } from './board/phase-columns'
import { PlanRail } from './board/plan-rail'
import { Timeline } from './board/timeline'
import { ApproveDialog } from './dialogs/approve-dialog'
import { EditPhaseDialog } from './dialogs/edit-phase-dialog'
import { PreviewDialog } from './dialogs/preview-dialog'
import { PlanEmpty, PlanError, PlanProgress } from './generation'
import { Header05 } from './header'
import { openAssumptions } from './plan'
import styles from './stage05-screen.module.css'
import { usePlanFeedback } from './use-plan-feedback'
import { type LoadedStage05, useStage05 } from './use-stage05'

/**
 * One handle from useStage05 carries the state and the operations, and everything below works
 * through it. Once the state can be shown, Loaded derives from it what the user may do, passes
 * that to the actions, the board and the rail, and keeps track of the open dialog. Approving,
 * regenerating and saving a phase go back through the handle, and their refusals end up in a
 * dialog or on the page.
 */
export function Stage05Screen({ projectId }: { projectId: string }) {
  const handle = useStage05(projectId)
  // Only a stage that hasn’t begun qualifies for an automatic start, so a plan in review or an
  // approved one isn’t regenerated just by opening the screen.
  useAutoStart(
    handle,
    ({ phase }) => phase === 'not_started',
    () => handle.generate(),
  )
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

/** `shown`: what was on the screen when the user pressed “Approve”. */
type OpenDialog =
  { name: 'preview' } | { name: 'approve'; shown?: MarkShown } | { name: 'phase'; phase: CuratedPhase }

/**
 * Mounted only when the state is there, so its hooks needn’t deal with a missing one. The phase
 * dialog is given the phase that now has the chosen number, and the one from the click only if the
 * plan no longer has that number.
 */
function Loaded({ handle }: { handle: LoadedStage05 }) {
  const { state, busy } = handle
  const { phase, working, plan, stage, error } = state
  const { canRun } = useStageAccess()
  const feedback = usePlanFeedback(handle)
  // One value for all dialogs, so two can’t be open at once.
  const [dialog, setDialog] = useState<OpenDialog | null>(null)
  const closeDialog = () => setDialog(null)

  // An approved plan counts as outdated here only while it is still approved; in review,
  // stage.stale has no effect.
  const stale = phase === 'approved' && stage.stale
  // Needs an existing plan that is in review or outdated. An approved plan that is up to date
  // can’t be regenerated.
  const canRegenerate = plan !== null && (phase === 'review' || stale)
  // Rearranging is for the review only: after the approval, during a run or without the right to
  // run the stage, the board is read-only.
  const editable = canRun && !busy && phase === 'review'

  // Sends the feedback to the agent and starts from there. An empty text is passed on as
  // undefined, not as an empty string.
  const regenerate = async () => {
    const text = feedback.text.trim()
    // In review a regeneration needs feedback, so an empty field gets the focus instead. An
    // outdated plan may be regenerated without any, since its inputs are reason enough.
    if (!text && !stale) return feedback.focus()
    const wasTaken = await handle.generate(text || undefined)
    // Cleared only when the request was taken; otherwise the user would have to type the feedback
    // again.
    if (wasTaken) feedback.setText('')
  }

  /** When there are assumptions that the user hasn’t seen, the approval is refused, and a dialog asks about them. */
  const approve = async (input: PlanApproval, mark: string) => {
    // The mark tells which state of the plan the user is approving. This first attempt comes
    // without acknowledge, which only the dialog sends.
    const refusal = await handle.approve(input, mark)
    if (refusal?.code === 'assumptions_unconfirmed') {
      // The reload has to finish before the dialog opens: opened without `shown`, the dialog takes
      // its mark from the screen on its first render, and that should be the plan with the
      // assumptions it lists.
      await handle.reload()
      setDialog({ name: 'approve' })
    } else if (refusal) {
      // Other refusals have no dialog of their own and are shown through the handle.
      handle.showRefusal(refusal)
    }
    // False also when the dialog has just opened, because nothing is approved until it is
    // submitted.
    return refusal === null
  }

  return (
    <>
      <StagePage
        handle={handle}
        actions={
          <StageActionsGuard badge passthrough={phase === 'approved'}>
            <Actions05
              handle={handle}
              canRegenerate={canRegenerate}
              onGenerate={() => handle.generate()}
              onRegenerate={regenerate}
              unsent={feedback.text}
              approve={mark => approve({}, mark)}
              onAsk={
                openAssumptions(plan).length ? shown => setDialog({ name: 'approve', shown }) : undefined
              }
            />
          </StageActionsGuard>
        }
        head={<Header05 state={state} />}
        goOn={handle.retry}
        notices={
          <>
            <FailedElsewhere state={state} />
            <SentBack state={state} />
            <CarriedBanner
              stage={stage}
              artifactName="Build-plan.md"
              busy={busy || !canRun}
              onRegenerate={text => void handle.generate(text)}
            />
          </>
        }
      >
        {plan && error !== null && !working && (
          <div className={styles.failure}>
            <PlanError handle={handle} />
          </div>
        )}
        {plan ? (
          <Freezable frozen={working && <PlanProgress handle={handle} />} className={styles.board}>
            <Timeline plan={plan} />
            <Panes className={styles.panes}>
              <PhaseColumns
                handle={handle}
                plan={plan}
                editable={editable}
                onEditPhase={edited => setDialog({ name: 'phase', phase: edited })}
                onAskPhase={feedback.startLineOn}
              />
              <PlanRail
                handle={handle}
                plan={plan}
                editable={editable}
                feedback={feedback.text}
                onFeedback={feedback.setText}
                feedbackField={feedback.field}
                canRegenerate={canRegenerate}
                onPreview={() => setDialog({ name: 'preview' })}
              />
            </Panes>
          </Freezable>
        ) : (
          <Middle>
            <PlanEmpty handle={handle} onGenerate={() => handle.generate()} />
          </Middle>
        )}
      </StagePage>
      {dialog?.name === 'phase' && (
        <EditPhaseDialog
          draftKey={state.projectId}
          phase={plan?.phases.find(({ number }) => number === dialog.phase.number) ?? dialog.phase}
          onSave={handle.save}
          onClose={closeDialog}
        />
      )}
      {dialog?.name === 'approve' && (
        <ApproveDialog handle={handle} shown={dialog.shown} onClose={closeDialog} />
      )}
      {dialog?.name === 'preview' && (
        <PreviewDialog
          state={state}
          changeRequest={changeRequestOf(handle, canRegenerate)}
          onClose={closeDialog}
        />
      )}
    </>
  )
}

/** How comments on Build-plan.md are sent to the agent as a request for changes. */
function changeRequestOf({ state, busy, generate }: LoadedStage05, canRegenerate: boolean): ChangeRequest {
  // Gives the reason why comments can’t be sent now, or null when they can. The run is checked
  // first, since a plan in review may be regenerable and busy at the same time, and because the
  // second text would be wrong during a run.
  function unavailable(): string | null {
    if (busy) return 'The build plan is being planned right now.'
    return canRegenerate ? null : 'The build plan is approved.'
  }
  // `send` is the same generate that the feedback field uses, so both ways start the same kind of
  // run. Before the first run there is no number, and afterRun is null.
  return {
    projectId: state.projectId,
    stageNumber: state.stage.number,
    afterRun: state.run?.number ?? null,
    send: generate,
    unavailable: unavailable(),
  }
}
