/** Stage 04: every screen of the product, drawn by an agent in a design tool or read from there, until it is approved. */
import { useState } from 'react'
import type { ScreenScope, ShownScreen } from '../../../main/stages/design/screen-flow/records'
import type { ChangeRequest } from '../../library/comments'
import { useDraft } from '../../ui/data'
import { StageActionsGuard, useStageAccess } from '../../ui/session'
import {
  CarriedBanner,
  FailedElsewhere,
  isShown,
  type MarkShown,
  Panes,
  SentBack,
  StageLoading,
  StagePage,
  unfinished,
  useAutoStart,
} from '../common'
import { Actions04, OpenDesign } from './actions'
import { AddScreenDialog } from './dialogs/add-screen-dialog'
import { ApproveDialog } from './dialogs/approve-dialog'
import { ImportDialog } from './dialogs/import-dialog'
import { RegenerateDialog } from './dialogs/regenerate-dialog'
import { ScreenDialog } from './dialogs/screen-dialog'
import { Header04 } from './header'
import { FlowError, LockedNotice } from './notices'
import { ScreensPanel, type Tab } from './panel/screens-panel'
import { DesignRail } from './rail/design-rail'
import styles from './stage04-screen.module.css'
import { Beginning } from './start/beginning'
import { type LoadedStage04, useStage04 } from './use-stage04'
import { useThumbnails } from './use-thumbnails'

const ALL: ScreenScope = { kind: 'all', feedback: null }

export function Stage04Screen({ projectId }: { projectId: string }) {
  const handle = useStage04(projectId)
  useAutoStart(
    handle,
    // Only a person has the design that is imported.
    ({ phase, mode }) => phase === 'not_started' && mode !== 'import',
    async () => {
      const refusal = await handle.generate(ALL)
      if (refusal) handle.showRefusal(refusal)
    },
  )
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

type Open = 'add' | 'reimport' | 'regenerate' | { approve: MarkShown | null } | ShownScreen

function Loaded({ handle }: { handle: LoadedStage04 }) {
  const { state, busy } = handle
  const { projectId, phase, stage, mode, screens, gaps, working, run, error, pendingStage } = state
  const { canRun } = useStageAccess()
  const thumbnails = useThumbnails(projectId, state.thumbsVersion)
  const [tab, setTab] = useState<Tab>('screens')
  const [picked, setPicked] = useState<string[]>([])
  const [dialog, setDialog] = useState<Open | null>(null)
  // The feedback outlives a dialog that a slip has closed.
  const [feedback, setFeedback] = useDraft(`feedback:stage04:${projectId}`, '')
  const close = () => setDialog(null)
  const isApproval = dialog !== null && typeof dialog === 'object' && 'approve' in dialog

  const selected = picked.filter(id => screens.some(screen => screen.id === id))
  const stale = phase === 'approved' && stage.stale
  const editable = canRun && !busy && phase === 'review'
  const isDesigned = screens.length > 0

  /** Gives the refusal, or null. */
  const ask = async (scope: ScreenScope) => {
    const refusal = await handle.generate(scope)
    if (!refusal) {
      setTab('screens')
      if (scope.kind === 'screens') setPicked([])
    }
    return refusal
  }
  const start = async (scope: ScreenScope) => {
    const refusal = await ask(scope)
    if (refusal) handle.showRefusal(refusal)
    return refusal === null
  }
  const generate = () => void start(ALL)
  const generateGaps = () => void start({ kind: 'gaps' })

  const approve = async (mark: string) => {
    const refusal = await handle.approve(false, mark)
    // The design was read again for the approval, and lacks something that nobody has seen yet.
    if (refusal?.code === 'gaps_unacknowledged') setDialog({ approve: null })
    else if (refusal) handle.showRefusal(refusal)
    return refusal === null
  }

  /** Nothing is designed in one that is imported. */
  const changeRequest: ChangeRequest | null =
    mode === 'import'
      ? null
      : {
          projectId,
          stageNumber: stage.number,
          afterRun: run?.number ?? null,
          send: text => start({ kind: 'all', feedback: text }),
          unavailable: busy
            ? 'The screens are being designed right now.'
            : phase === 'review' || stale
              ? null
              : phase === 'locked'
                ? 'An earlier stage has to be approved first.'
                : 'The screen flow is approved.',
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
              onRegenerate={() => setDialog(mode === 'import' ? 'reimport' : 'regenerate')}
              unsent={feedback}
              approve={approve}
              onAsk={gaps.length ? shown => setDialog({ approve: shown }) : undefined}
            />
          </StageActionsGuard>
        }
        head={<Header04 state={state} />}
        goOn={handle.retry}
        notices={
          <>
            <FailedElsewhere state={state} />
            <SentBack state={state} />
            <CarriedBanner stage={stage} artifactName="design.pen" />
            {isDesigned && phase === 'locked' && pendingStage && <LockedNotice stage={pendingStage} />}
            {isDesigned && phase !== 'locked' && error !== null && !working && (
              <FlowError handle={handle} lead={phase === 'review' && unfinished(run, stage) !== null} />
            )}
          </>
        }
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
              onSelected={setPicked}
              editable={editable}
              onOpenScreen={setDialog}
              onAdd={() => setDialog('add')}
              onRegenerate={() => setDialog('regenerate')}
              onReimport={() => setDialog('reimport')}
              changeRequest={changeRequest}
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
      {dialog === 'add' && <AddScreenDialog state={state} onStart={ask} onClose={close} />}
      {dialog === 'reimport' && <ImportDialog handle={handle} onClose={close} />}
      {dialog === 'regenerate' && (
        <RegenerateDialog
          state={state}
          selected={selected}
          feedback={feedback}
          onFeedback={setFeedback}
          onStart={ask}
          onClose={close}
        />
      )}
      {/* A colleague may close the gaps meanwhile. */}
      {isApproval && gaps.length > 0 && (
        <ApproveDialog handle={handle} shown={dialog.approve} onGenerateGaps={generateGaps} onClose={close} />
      )}
      {dialog && typeof dialog === 'object' && !isApproval && (
        <ScreenDialog
          handle={handle}
          screen={screens.find(({ id }) => id === dialog.id) ?? dialog}
          thumbnail={thumbnails[dialog.nodeId] ?? null}
          onClose={close}
        />
      )}
    </>
  )
}
