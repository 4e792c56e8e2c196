/** Stage 05: from the approved features to the phases in which they are built, proposed by an agent, arranged by the user. */
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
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
  useFeedbackDraft,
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
import { openAssumptions, phaseTitle } from './plan'
import styles from './stage05-screen.module.css'
import { type LoadedStage05, useStage05 } from './use-stage05'

export function Stage05Screen({ projectId }: { projectId: string }) {
  const handle = useStage05(projectId)
  useAutoStart(
    handle,
    ({ phase }) => phase === 'not_started',
    () => handle.generate(),
  )
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

type Open =
  { dialog: 'preview' } | { dialog: 'approve'; shown?: MarkShown } | { dialog: 'phase'; phase: CuratedPhase }

function Loaded({ handle }: { handle: LoadedStage05 }) {
  const { state, busy, remembered } = handle
  const { projectId, phase, working, plan, stage, run, error } = state
  const { canRun } = useStageAccess()
  const [feedback, setFeedback] = useFeedbackDraft(`stage05:${projectId}`, remembered ? null : run, working)
  const feedbackField = useRef<HTMLTextAreaElement>(null)
  const [open, setOpen] = useState<Open | null>(null)
  const close = () => setOpen(null)

  const stale = phase === 'approved' && stage.stale
  const canRegenerate = plan !== null && (phase === 'review' || stale)
  const editable = canRun && !busy && phase === 'review'

  const writeFeedback = () => {
    const field = feedbackField.current
    field?.focus()
    field?.setSelectionRange(field.value.length, field.value.length)
  }
  const regenerate = async () => {
    const text = feedback.trim()
    if (!text && !stale) return writeFeedback()
    if (await handle.generate(text || undefined)) setFeedback('')
  }
  const askAbout = (about: CuratedPhase) => {
    const before = feedback.trim()
    flushSync(() => setFeedback(`${before && `${before}\n`}${phaseTitle(about)}: `))
    writeFeedback()
  }

  /** What was refused for its assumptions is asked about, with those that there are now. */
  const approve = async (input: PlanApproval, mark: string) => {
    const refusal = await handle.approve(input, mark)
    if (refusal?.code === 'assumptions_unconfirmed') {
      await handle.reload()
      setOpen({ dialog: 'approve' })
    } else if (refusal) {
      handle.showRefusal(refusal)
    }
    return refusal === null
  }

  const changeRequest: ChangeRequest = {
    projectId,
    stageNumber: stage.number,
    afterRun: run?.number ?? null,
    send: handle.generate,
    unavailable: busy
      ? 'The build plan is being planned right now.'
      : canRegenerate
        ? null
        : 'The build plan is approved.',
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
              unsent={feedback}
              approve={mark => approve({}, mark)}
              onAsk={
                openAssumptions(plan).length ? shown => setOpen({ dialog: 'approve', shown }) : undefined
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
                onEditPhase={edited => setOpen({ dialog: 'phase', phase: edited })}
                onAskPhase={askAbout}
              />
              <PlanRail
                handle={handle}
                plan={plan}
                editable={editable}
                feedback={feedback}
                onFeedback={setFeedback}
                feedbackField={feedbackField}
                canRegenerate={canRegenerate}
                onPreview={() => setOpen({ dialog: 'preview' })}
              />
            </Panes>
          </Freezable>
        ) : (
          <Middle>
            <PlanEmpty handle={handle} onGenerate={() => handle.generate()} />
          </Middle>
        )}
      </StagePage>
      {open?.dialog === 'phase' && (
        <EditPhaseDialog
          draftKey={projectId}
          phase={plan?.phases.find(({ number }) => number === open.phase.number) ?? open.phase}
          onSave={handle.save}
          onClose={close}
        />
      )}
      {open?.dialog === 'approve' && <ApproveDialog handle={handle} shown={open.shown} onClose={close} />}
      {open?.dialog === 'preview' && (
        <PreviewDialog state={state} changeRequest={changeRequest} onClose={close} />
      )}
    </>
  )
}
