/** Stage 06: the product is built phase by phase. The user reads along, answers, and approves each phase’s pull request. */
import { useState } from 'react'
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
import { PhaseTabs } from './phases/phase-tabs'
import { PhaseViewing } from './phases/phase-viewing'
import { useDeployControls } from './phases/use-deploy-controls'
import { ReportDialog } from './report/report-dialog'
import styles from './stage06-screen.module.css'
import { Beginning } from './start/beginning'
import { BuildError } from './start/build-error'
import { useReport } from './use-report'
import { type LoadedStage06, useStage06 } from './use-stage06'
import { useViewed } from './use-viewed'
import { canOpen, phaseNumbered } from './words'

export function Stage06Screen({ projectId }: { projectId: string }) {
  const handle = useStage06(projectId)
  useAutoStart(handle, ({ phase, unplanned }) => phase === 'not_started' && !unplanned, handle.start)
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

type Question = { about: 'approval'; phase: number } | { about: 'skip'; phase: number; task: string }

function Loaded({ handle }: { handle: LoadedStage06 }) {
  const { state } = handle
  const { phases, phase: standing, working, repositoryUrl } = state
  const { canRun } = useStageAccess()
  const { round: fixes, live } = useTestingFixes(state)
  const viewed = useViewed(state, fixes)
  const { phase, home, homeMerged, fixTask } = viewed
  const [question, setQuestion] = useState<Question | null>(null)
  const report = useReport(handle, question !== null)
  const deploys = useDeployControls(state.projectId)
  const [maximized, setMaximized] = useState(false)

  const returned = standing === 'returned'
  const begun = (standing !== 'locked' && standing !== 'not_started') || working !== null
  const zoomed = maximized && begun && !viewed.onRound && !fixTask && phase !== null && canOpen(phase)
  const skip = (number: number, task: string) => setQuestion({ about: 'skip', phase: number, task })

  function approve(number: number) {
    if (state.report?.phase === number && state.report.problems.length) report.open()
    else setQuestion({ about: 'approval', phase: number })
  }

  return (
    <>
      <StagePage
        handle={handle}
        actions={<Actions06 handle={handle} onApprove={approve} onReport={report.open} />}
        head={<Header06 state={state} />}
        goOn={handle.start}
        notices={<Notices06 state={state} onReport={report.open} deploys={deploys} />}
      >
        {!zoomed && (
          <>
            {phases.length > 0 && (
              <PhaseTabs
                state={state}
                selected={begun && !fixTask && !viewed.onRound && phase ? phase.number : null}
                onSelect={viewed.pickPhase}
                deploy={deploys.controls}
              />
            )}
            {phase && phase.number !== home && (
              <PhaseViewing
                state={state}
                phase={phase}
                home={home}
                onSelect={viewed.pickPhase}
                onBack={viewed.goBack}
              />
            )}
            {fixes && fixes.tasks.length > 0 && (
              <FixesPhase
                fixes={fixes}
                repositoryUrl={repositoryUrl}
                selected={fixTask?.id}
                onSelect={homeMerged ? viewed.pickFix : undefined}
                onSkip={
                  returned && canRun && !working ? task => void handle.skip(fixes.number, task) : undefined
                }
                busy={handle.held}
              />
            )}
          </>
        )}
        {viewed.onRound ? (
          <FixRound handle={handle} onSkip={skip} />
        ) : fixes && fixTask ? (
          <FixWork handle={handle} fixes={fixes} task={fixTask} live={live} />
        ) : begun && phase ? (
          <>
            <BuildError handle={handle} onSkip={skip} className={styles.error} />
            <PhaseWork handle={handle} viewed={{ ...viewed, phase }} zoomed={zoomed} onZoom={setMaximized} />
          </>
        ) : (
          <Middle>
            <Beginning handle={handle} onSkip={skip} />
          </Middle>
        )}
      </StagePage>
      {question?.about === 'approval' && (
        <ApprovePhaseDialog
          handle={handle}
          phase={phaseNumbered(state, question.phase) ?? phase!}
          onClose={() => setQuestion(null)}
        />
      )}
      {report.isOpen && <ReportDialog handle={handle} onClose={report.close} />}
      {question?.about === 'skip' && (
        <SkipTaskDialog handle={handle} {...question} onClose={() => setQuestion(null)} />
      )}
    </>
  )
}
