/** Stage 04: every screen of the product, drawn by an agent in a design tool or read from there, until it is approved. */
import { useState } from 'react'
import type { ScreenScope } from '../../../main/stages/design/screen-flow/records'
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
  unfinished,
  useAutoStart,
} from '../common'
import { Actions04, OpenDesign } from './actions'
import { type Dialog04, OpenDialog } from './dialogs/open-dialog'
import { Header04 } from './header'
import { FlowError, LockedNotice } from './notices'
import { ScreensPanel, type Tab } from './panel/screens-panel'
import { DesignRail } from './rail/design-rail'
import styles from './stage04-screen.module.css'
import { Beginning } from './start/beginning'
import { type LoadedStage04, useStage04 } from './use-stage04'
import { useThumbnails } from './use-thumbnails'

const EVERY_SCREEN: ScreenScope = { kind: 'all', feedback: null }

export function Stage04Screen({ projectId }: { projectId: string }) {
  const handle = useStage04(projectId)
  useAutoStart(
    handle,
    // An import waits for the user, who has to say where the design is.
    ({ phase, mode }) => phase === 'not_started' && mode !== 'import',
    async () => {
      const refusal = await handle.generate(EVERY_SCREEN)
      if (refusal) handle.showRefusal(refusal)
    },
  )
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

function Loaded({ handle }: { handle: LoadedStage04 }) {
  const { state, busy } = handle
  const { projectId, phase, stage, mode, screens, gaps } = state
  const { canRun } = useStageAccess()
  const thumbnails = useThumbnails(projectId, state.thumbsVersion)
  const [tab, setTab] = useState<Tab>('screens')
  const [selectedIds, setSelectedIds] = useState<string[]>([])
  const [dialog, setDialog] = useState<Dialog04 | null>(null)
  // The feedback outlives a dialog that was closed by mistake.
  const [feedback, setFeedback] = useDraft(`feedback:stage04:${projectId}`, '')

  // A screen that was selected may be gone by now.
  const selected = selectedIds.filter(id => screens.some(screen => screen.id === id))
  const stale = phase === 'approved' && stage.stale
  const editable = canRun && !busy && phase === 'review'
  const isDesigned = screens.length > 0

  /** Answers why the run couldn’t begin, or null. */
  const startRun = async (scope: ScreenScope) => {
    const refusal = await handle.generate(scope)
    if (!refusal) {
      setTab('screens')
      if (scope.kind === 'screens') setSelectedIds([])
    }
    return refusal
  }
  /** Shows a refusal on the screen, and answers whether the run has begun. */
  const startFromScreen = async (scope: ScreenScope) => {
    const refusal = await startRun(scope)
    if (refusal) handle.showRefusal(refusal)
    return refusal === null
  }
  const generate = () => void startFromScreen(EVERY_SCREEN)
  const generateGaps = () => void startFromScreen({ kind: 'gaps' })

  /** Answers whether the approval was taken. */
  const approve = async (mark: string) => {
    const refusal = await handle.approve(mark, { acknowledgeGaps: false })
    // The design was read again for the approval, and lacks something that nobody has seen yet.
    if (refusal?.code === 'gaps_unacknowledged') setDialog({ name: 'approve', markShown: null })
    else if (refusal) handle.showRefusal(refusal)
    return refusal === null
  }

  return (
    <>
      <StagePage
        handle={handle}
        actions={
          <StageActionsGuard badge passthrough={phase === 'approved'}>
            <Actions04
              handle={handle}
              stale={stale}
              onGenerate={generate}
              onRegenerate={() => setDialog({ name: mode === 'import' ? 'reimport' : 'regenerate' })}
              unsent={feedback}
              approve={approve}
              onAsk={gaps.length ? markShown => setDialog({ name: 'approve', markShown }) : undefined}
            />
          </StageActionsGuard>
        }
        head={<Header04 state={state} />}
        goOn={handle.retry}
        notices={<Notices04 handle={handle} />}
        afterRefusal={handle.errorWay?.open === 'design' && <OpenDesign handle={handle} size="sm" />}
      >
        <Panes className={phase === 'locked' ? styles.alone : styles.panes}>
          {isDesigned ? (
            <ScreensPanel
              handle={handle}
              tab={tab}
              onTab={setTab}
              thumbnails={thumbnails}
              selected={selected}
              onSelected={setSelectedIds}
              editable={editable}
              onOpenScreen={screen => setDialog({ name: 'screen', screen })}
              onAdd={() => setDialog({ name: 'add' })}
              onRegenerate={() => setDialog({ name: 'regenerate' })}
              onReimport={() => setDialog({ name: 'reimport' })}
              changeRequest={changeRequestOf(handle, text =>
                startFromScreen({ kind: 'all', feedback: text }),
              )}
            />
          ) : (
            <Beginning handle={handle} onGenerate={generate} />
          )}
          {phase !== 'locked' && (
            <DesignRail
              handle={handle}
              editable={editable}
              onGenerateGaps={generateGaps}
              onOpenDocument={() => setTab('design')}
            />
          )}
        </Panes>
      </StagePage>
      {dialog && (
        <OpenDialog
          dialog={dialog}
          handle={handle}
          selected={selected}
          thumbnails={thumbnails}
          feedback={feedback}
          onFeedback={setFeedback}
          onStart={startRun}
          onGenerateGaps={generateGaps}
          onClose={() => setDialog(null)}
        />
      )}
    </>
  )
}

function Notices04({ handle }: { handle: LoadedStage04 }) {
  const { state } = handle
  const { phase, stage, run, pendingStage } = state
  // Without screens, the middle of the page says all this.
  const isDesigned = state.screens.length > 0
  const hasFailed = state.error !== null && !state.working
  return (
    <>
      <FailedElsewhere state={state} />
      <SentBack state={state} />
      <CarriedBanner stage={stage} artifactName="design.pen" />
      {isDesigned && phase === 'locked' && pendingStage && <LockedNotice stage={pendingStage} />}
      {isDesigned && phase !== 'locked' && hasFailed && (
        <FlowError handle={handle} lead={phase === 'review' && unfinished(run, stage) !== null} />
      )}
    </>
  )
}

/**
 * How comments on DESIGN.md are sent to the agent as feedback. Null for an imported design, which the agent only reads. `send` answers
 * whether a run has begun.
 */
function changeRequestOf(
  handle: LoadedStage04,
  send: (feedback: string) => Promise<boolean>,
): ChangeRequest | null {
  const { mode, projectId, stage, run } = handle.state
  if (mode === 'import') return null
  return {
    projectId,
    stageNumber: stage.number,
    afterRun: run?.number ?? null,
    send,
    unavailable: whyUnchangeable(handle),
  }
}

/** Why no change of the screens can be asked for now, or null when one can. */
function whyUnchangeable({ busy, state: { phase, stage } }: LoadedStage04): string | null {
  if (busy) return 'The screens are being designed right now.'
  if (phase === 'review' || (phase === 'approved' && stage.stale)) return null
  if (phase === 'locked') return 'An earlier stage has to be approved first.'
  return 'The screen flow is approved.'
}
