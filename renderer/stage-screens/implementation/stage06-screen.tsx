/** Stage 06: the product is built phase by phase. The user reads along, answers, and approves each phase’s pull request. */
import { useState } from 'react'
import type { ReturnFixRound } from '../../../main/stages/build/phases/records'
import { useStageAccess } from '../../ui/session'
import { isShown, Middle, StageLoading, StagePage, useAutoStart } from '../common'
import { Actions06 } from './actions'
import { ApprovePhaseDialog } from './approval/approve-phase-dialog'
import { SkipTaskDialog } from './approval/skip-task-dialog'
import { FixRound, FixWork } from './fixes/fix-work'
import { FixesPhase } from './fixes/fixes-phase'
import { useTestingFixes } from './fixes/testing-fixes'
import { Header06 } from './header'
import { Notices06 } from './notices'
import { PhaseWork } from './phase-work'
import type { DeployControls } from './phases/deploy-button'
import { PhaseTabs } from './phases/phase-tabs'
import { PhaseViewing } from './phases/phase-viewing'
import { useDeployControls } from './phases/use-deploy-controls'
import { ReportDialog } from './report/report-dialog'
import styles from './stage06-screen.module.css'
import { Beginning } from './start/beginning'
import { BuildError } from './start/build-error'
import { useReport } from './use-report'
import { type LoadedStage06, useStage06 } from './use-stage06'
import { useViewed, type Viewing } from './use-viewed'
import { canOpen, phaseNumbered } from './words'

/**
 * Loads the stage and splits on whether its state is there. Loaded can then use the state without
 * null checks, and its own hooks first run once there is one.
 */
export function Stage06Screen({ projectId }: { projectId: string }) {
  const handle = useStage06(projectId)
  // Starting by itself is limited to a stage that hasn’t begun and has something planned; an
  // unplanned iteration stays on the explaining screen.
  useAutoStart(handle, ({ phase, unplanned }) => phase === 'not_started' && !unplanned, handle.start)
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

/** The dialog that asks before something is done. Phases are named by their number, tasks by their id. */
type OpenDialog = { about: 'approval'; phase: number } | { about: 'skip'; phase: number; task: string }

/**
 * Holds what the user has chosen to look at and which dialog is open, and derives the panes from
 * that and the stage’s state. Children ask for a dialog through callbacks and don’t open one
 * themselves.
 */
function Loaded({ handle }: { handle: LoadedStage06 }) {
  const { state } = handle
  const { round: fixes, live } = useTestingFixes(state)
  const viewed = useViewed(state, fixes)
  // Keeping numbers and ids instead of objects means the approval dialog looks its phase up in the
  // current state on each render, falling back to the viewed phase if that number is gone.
  const [dialog, setDialog] = useState<OpenDialog | null>(null)
  // The hook is told whether another dialog is open, since the report is a dialog too and both are
  // rendered side by side below.
  const report = useReport(handle, dialog !== null)
  const deploys = useDeployControls(state.projectId)
  const [isMaximized, setMaximized] = useState(false)

  const { phase, fixTask, isFixRoundShown } = viewed
  // Running work counts as begun even while the phase still says “not_started”, so the panes
  // replace the introduction as soon as work is under way.
  const hasBegun = (state.phase !== 'locked' && state.phase !== 'not_started') || state.working !== null
  // Null while a fix or the fix round fills the panes, so that no phase tab is marked as selected
  // then.
  const shownPhase = hasBegun && !fixTask && !isFixRoundShown ? phase : null
  // The wish to maximize is kept apart from whether it applies. Going to a fix ends the zoom
  // without clearing the wish, so the zoom can return with a phase that can be opened. While
  // zoomed, the phase picker is hidden.
  const isZoomed = isMaximized && shownPhase !== null && canOpen(shownPhase)

  const closeDialog = () => setDialog(null)
  const askToSkip = (number: number, task: string) => setDialog({ about: 'skip', phase: number, task })

  // With a report on phase 2 that lists a problem, approving phase 2 opens the report, while
  // approving phase 3 opens the approval dialog. A report without problems doesn’t get in the way
  // either.
  function askToApprove(number: number) {
    // The report on the pull request says what stands in the way of merging it, so that comes first.
    if (state.report?.phase === number && state.report.problems.length) report.open()
    else setDialog({ about: 'approval', phase: number })
  }

  // Picks one view, first match first: the fix round, a single fix, the work on a phase, and last
  // the introduction. A fix needs its round as well as its task; if the round is gone, the phase
  // is shown instead.
  function panes() {
    if (isFixRoundShown) return <FixRound handle={handle} onSkip={askToSkip} />
    if (fixes && fixTask) return <FixWork handle={handle} fixes={fixes} task={fixTask} live={live} />
    if (hasBegun && phase) {
      return (
        <>
          <BuildError handle={handle} onSkip={askToSkip} className={styles.error} />
          <PhaseWork handle={handle} viewed={{ ...viewed, phase }} zoomed={isZoomed} onZoom={setMaximized} />
        </>
      )
    }
    return (
      <Middle>
        <Beginning handle={handle} onSkip={askToSkip} />
      </Middle>
    )
  }

  return (
    <>
      <StagePage
        handle={handle}
        actions={<Actions06 handle={handle} onApprove={askToApprove} onReport={report.open} />}
        head={<Header06 state={state} />}
        goOn={handle.start}
        notices={<Notices06 handle={handle} onReport={report.open} deploys={deploys} />}
      >
        {!isZoomed && (
          <PhasePicker
            handle={handle}
            viewed={viewed}
            fixes={fixes}
            selected={shownPhase?.number ?? null}
            deploy={deploys.controls}
          />
        )}
        {panes()}
      </StagePage>
      {dialog?.about === 'approval' && (
        <ApprovePhaseDialog
          handle={handle}
          phase={phaseNumbered(state, dialog.phase) ?? phase!}
          onClose={closeDialog}
        />
      )}
      {report.isOpen && <ReportDialog handle={handle} onClose={report.close} />}
      {dialog?.about === 'skip' && (
        <SkipTaskDialog handle={handle} phase={dialog.phase} task={dialog.task} onClose={closeDialog} />
      )}
    </>
  )
}

interface PhasePickerProps {
  handle: LoadedStage06
  viewed: Viewing
  fixes: ReturnFixRound | null
  /** The number of the phase whose panes are shown. */
  selected: number | null
  /**
   * Passed straight on to the phase tabs, which also have to cope with null.
   */
  deploy: DeployControls | null
}

/** What stands over the panes and decides what they show: the phases, and the fixes that a later stage has asked for. */
function PhasePicker({ handle, viewed, fixes, selected, deploy }: PhasePickerProps) {
  // Selecting goes through the viewed object, which Loaded owns, so picking a tab or a fix here
  // changes the panes beside this component.
  const { state } = handle
  const { canRun } = useStageAccess()
  // The home phase is shown until the user picks another one: the agent works there, or was there last.
  const { phase, homePhase } = viewed
  // Skipping a fix needs a returned stage, a user who may run it and no work in progress.
  // Otherwise the callback is left undefined, and likewise fixes can’t be picked until the home
  // phase is merged.
  const canSkipFixes = state.phase === 'returned' && canRun && !state.working
  return (
    <>
      {state.phases.length > 0 && (
        <PhaseTabs state={state} selected={selected} onSelect={viewed.pickPhase} deploy={deploy} />
      )}
      {phase && phase.number !== homePhase && (
        <PhaseViewing
          state={state}
          phase={phase}
          home={homePhase}
          onSelect={viewed.pickPhase}
          onBack={viewed.goBack}
        />
      )}
      {fixes && fixes.tasks.length > 0 && (
        <FixesPhase
          fixes={fixes}
          repositoryUrl={state.repositoryUrl}
          selected={viewed.fixTask?.id}
          onSelect={viewed.isHomePhaseMerged ? viewed.pickFix : undefined}
          onSkip={canSkipFixes ? task => void handle.skip(fixes.number, task) : undefined}
          busy={handle.isUnavailable}
        />
      )}
    </>
  )
}
