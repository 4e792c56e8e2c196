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
  const s = useStage05(projectId)
  useAutoStart(
    s,
    ({ phase }) => phase === 'not_started',
    () => s.generate(),
  )
  return isShown(s) ? <Loaded s={s} /> : <StageLoading s={s} />
}

type Open =
  { dialog: 'preview' } | { dialog: 'approve'; shown?: MarkShown } | { dialog: 'phase'; phase: CuratedPhase }

function Loaded({ s }: { s: LoadedStage05 }) {
  const { state, busy, remembered } = s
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
    if (await s.generate(text || undefined)) setFeedback('')
  }
  const askAbout = (about: CuratedPhase) => {
    const before = feedback.trim()
    flushSync(() => setFeedback(`${before && `${before}\n`}${phaseTitle(about)}: `))
    writeFeedback()
  }

  /** What was refused for its assumptions is asked about, with those that there are now. */
  const approve = async (input: PlanApproval, mark: string) => {
    const refusal = await s.approve(input, mark)
    if (refusal?.code === 'assumptions_unconfirmed') {
      await s.reload()
      setOpen({ dialog: 'approve' })
    } else if (refusal) {
      s.tell(refusal)
    }
    return refusal === null
  }

  const changeRequest: ChangeRequest = {
    projectId,
    stageNumber: stage.number,
    afterRun: run?.number ?? null,
    send: s.generate,
    unavailable: busy
      ? 'The build plan is being planned right now.'
      : canRegenerate
        ? null
        : 'The build plan is approved.',
  }

  return (
    <>
      <StagePage
        s={s}
        actions={
          <StageActionsGuard badge passthrough={phase === 'approved'}>
            <Actions05
              s={s}
              canRegenerate={canRegenerate}
              onGenerate={() => s.generate()}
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
        goOn={s.retry}
        notices={
          <>
            <FailedElsewhere state={state} />
            <SentBack state={state} />
            <CarriedBanner
              stage={stage}
              artifactName="Build-plan.md"
              busy={busy || !canRun}
              onRegenerate={text => void s.generate(text)}
            />
          </>
        }
      >
        {plan && error !== null && !working && (
          <div className={styles.failure}>
            <PlanError s={s} />
          </div>
        )}
        {plan ? (
          <Freezable frozen={working && <PlanProgress s={s} />} className={styles.board}>
            <Timeline plan={plan} />
            <Panes className={styles.panes}>
              <PhaseColumns
                s={s}
                plan={plan}
                editable={editable}
                onEditPhase={edited => setOpen({ dialog: 'phase', phase: edited })}
                onAskPhase={askAbout}
              />
              <PlanRail
                s={s}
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
            <PlanEmpty s={s} onGenerate={() => s.generate()} />
          </Middle>
        )}
      </StagePage>
      {open?.dialog === 'phase' && (
        <EditPhaseDialog
          draftKey={projectId}
          phase={plan?.phases.find(({ number }) => number === open.phase.number) ?? open.phase}
          onSave={s.save}
          onClose={close}
        />
      )}
      {open?.dialog === 'approve' && <ApproveDialog s={s} shown={open.shown} onClose={close} />}
      {open?.dialog === 'preview' && (
        <PreviewDialog state={state} changeRequest={changeRequest} onClose={close} />
      )}
    </>
  )
}
