/** The buttons in the top bar of stage 06. Wherever the work has stopped, one of them leads on. */
import { Check, GitPullRequest, Pause, Play, Square, Wrench } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Stage06View } from '../../../main/stages/build/phases/records'
import { ToolBrandIcon } from '../../integrations/catalog'
import { pad2 } from '../../ui/format'
import { Button, ButtonLink, type KitIcon } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ApprovedActions, OnlineButton, useLacks, useStageAgent } from '../common'
import styles from './stage06-screen.module.css'
import type { LoadedStage06 } from './use-stage06'
import { currentPhase, isCutShort, nextTaskIn, phaseNumbered, taskAt } from './words'

const GitHubMark: KitIcon = ({ size, className }) => (
  <ToolBrandIcon toolId="github" decorative size={Number(size)} className={className} />
)

interface Actions06Props {
  handle: LoadedStage06
  onApprove: (phase: number) => void
  onReport: () => void
}

export function Actions06({ handle, onApprove, onReport }: Actions06Props) {
  const { repositoryUrl, phase, unplanned } = handle.state
  const isLocked = phase === 'locked' || (phase === 'not_started' && unplanned !== null)
  return (
    <>
      {repositoryUrl && (
        <ButtonLink variant="ghost" icon={GitHubMark} href={repositoryUrl}>
          View repository
        </ButtonLink>
      )}
      {phase === 'approved' && <ApprovedActions />}
      {!isLocked && phase !== 'approved' && (
        <>
          <ReportButton state={handle.state} onReport={onReport} />
          <StageActionsGuard badge>
            {phase === 'not_started' && handle.state.error === null && (
              <StartButton handle={handle} variant="secondary" />
            )}
            {phase === 'returned' && <FixRoundButton handle={handle} />}
            {(phase === 'building' || phase === 'review') && (
              <BuildButtons handle={handle} onApprove={onApprove} />
            )}
          </StageActionsGuard>
        </>
      )}
    </>
  )
}

/** Stands in the middle of the page, and once more in the top bar, where it is `secondary`. */
export const StartButton = ({
  handle,
  variant = 'primary',
}: {
  handle: LoadedStage06
  variant?: 'primary' | 'secondary'
}) => (
  <OnlineButton
    variant={variant}
    icon={Play}
    lacks={useLacks(handle.state.stage)}
    loading={handle.pending}
    disabled={handle.busy && !handle.pending}
    onClick={handle.start}
  >
    Start implementation
  </OnlineButton>
)

/**
 * The current phase’s pull request can’t be merged. The report has what leads on, so its button is the primary one:
 * approving would only open the report, too.
 */
const isHeldUp = ({ report, current }: Pick<Stage06View, 'report' | 'current'>) =>
  report !== null && report.phase === current && report.problems.length > 0

function ReportButton({ state, onReport }: { state: Stage06View; onReport: () => void }) {
  const { phase, working, waiting, report } = state
  const current = currentPhase(state)
  const pullRequest = current?.pullRequest
  if (phase !== 'review' || working || waiting) return null
  if (!pullRequest || current.status === 'merged') return null
  const problems = report?.problems ?? []
  return (
    <Button
      variant={isHeldUp(state) ? 'primary' : 'secondary'}
      icon={GitPullRequest}
      title={problems.join(' · ') || `PR #${pullRequest.number}: mergeability, CI and reviews`}
      onClick={onReport}
    >
      PR #{pullRequest.number} report
      {problems.length > 0 && <span className={styles.problems}>{problems.length}</span>}
    </Button>
  )
}

/** Starts or stops the fixes for which a later stage has sent this one back. */
function FixRoundButton({ handle }: { handle: LoadedStage06 }) {
  const { working, fixes, loopReturn, error, stage } = handle.state
  const lacks = useLacks(stage)
  const { product } = useStageAgent()
  if (working) {
    return (
      <Button
        icon={Square}
        disabled={handle.isUnavailable}
        title={`Stops ${product}; the task runs again on Continue`}
        onClick={handle.stop}
      >
        Stop the fix
      </Button>
    )
  }
  // The question for the user's own files has the way on: this button would leave out what they have mended.
  if (handle.state.elsewhere || handle.state.asksForFiles) return null

  const isStuck = fixes?.tasks.some(({ status }) => status === 'blocked' || status === 'failed')
  // The agent has nothing to do then: the stage is only handed back.
  const needsNoAgent = isStuck || !loopReturn?.fixTasks
  return (
    <OnlineButton
      // After a failure, “Retry” in the notice is the primary button.
      variant={error === null ? 'primary' : 'secondary'}
      icon={isStuck ? Play : Wrench}
      lacks={needsNoAgent ? [] : lacks}
      disabled={handle.isUnavailable}
      title={
        isStuck
          ? 'Hands the stage back to Testing, past the findings the agent couldn’t fix'
          : 'Runs the fix tasks, then hands the stage back to Testing'
      }
      onClick={handle.start}
    >
      {needsNoAgent ? 'Continue' : 'Fix the findings'}
    </OnlineButton>
  )
}

function BuildButtons({ handle, onApprove }: { handle: LoadedStage06; onApprove: (phase: number) => void }) {
  const { state } = handle
  return (
    <>
      <PauseOrResume handle={handle} />
      {state.waiting?.reason !== 'review' && <ApproveButton handle={handle} onApprove={onApprove} />}
    </>
  )
}

function ApproveButton({ handle, onApprove }: { handle: LoadedStage06; onApprove: (phase: number) => void }) {
  const { state, busy } = handle
  const { stage, phase, waiting } = state
  const current = currentPhase(state)
  const isAsking = waiting?.reason === 'question'

  /** Why the phase can’t be approved yet. */
  function obstacle(): string | undefined {
    if (isAsking) return `Answer ${taskAt(state, waiting)?.label ?? 'the agent'}’s question first`
    if (phase !== 'review') return 'Enabled once every task of the phase is done'
    if (isCutShort(state)) return 'Resume first: the phase is got ready for its review'
    return undefined
  }

  return (
    <OnlineButton
      variant={isHeldUp(state) ? 'secondary' : 'primary'}
      icon={Check}
      disabled={busy || obstacle() !== undefined || !current}
      title={obstacle()}
      onClick={() => onApprove(current!.number)}
    >
      {current?.status === 'merged'
        ? `Approve stage ${pad2(stage.number)}`
        : `Approve phase ${current?.number ?? ''}`.trim()}
    </OnlineButton>
  )
}

/** Pauses or stops the work while there is some, and resumes it otherwise. */
function PauseOrResume({ handle }: { handle: LoadedStage06 }): ReactNode {
  const { state, isUnavailable, busy } = handle
  const { working, waiting, pausing, phase, error, elsewhere } = state
  const { product } = useStageAgent()
  const lacks = useLacks(state.stage)

  const stopButton = (label: string, title: string) => (
    <Button icon={Square} disabled={isUnavailable} title={title} onClick={handle.stop}>
      {label}
    </Button>
  )
  const pauseButton = (label: string, title?: string) => (
    <Button icon={Pause} disabled={isUnavailable} title={title} onClick={handle.pause}>
      {label}
    </Button>
  )
  const resumeButton = (label: string, needsAgent = true) => (
    <OnlineButton
      variant="primary"
      icon={Play}
      lacks={needsAgent ? lacks : []}
      disabled={busy}
      onClick={handle.start}
    >
      {label}
    </OnlineButton>
  )

  const stopReply = working?.talking && stopButton('Stop reply', `Stops ${product}’s reply`)
  if (waiting?.reason === 'review') {
    const nextTask = nextTaskIn(phaseNumbered(state, waiting.phase))
    const label = nextTask ? `Continue to ${nextTask.label}` : `Finish phase ${waiting.phase}`
    return (
      <>
        {stopReply || pauseButton('Pause run', 'Leaves the build paused here; Resume goes on later')}
        {resumeButton(label, nextTask !== null)}
      </>
    )
  }
  if (stopReply || waiting) return stopReply

  if (working?.fixing) {
    return stopButton('Stop the fix', `Stops ${product}; the branch goes back to how it was`)
  }
  if (working) {
    // The build has only just begun, and has no phases yet: there is nothing to pause.
    if (!working.task && !working.planning && working.phase === null) return null
    if (pausing) return stopButton('Stop now', `Stops ${product} now; the task runs again on Resume`)
    if (working.planning) return pauseButton('Pause after planning')
    return working.task && pauseButton('Pause after this task')
  }

  // A notice has the way on when another computer works, or when the work has failed.
  if ((phase !== 'building' && !isCutShort(state)) || error || elsewhere) return null
  const current = currentPhase(state)
  return resumeButton(current?.status === 'pending' ? `Start phase ${current.number}` : 'Resume')
}
