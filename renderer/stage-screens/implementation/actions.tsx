/** What can be done with stage 06 as a whole, in the top bar: one way on at every stop. */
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
  const locked = phase === 'locked' || (phase === 'not_started' && unplanned !== null)
  return (
    <>
      {repositoryUrl && (
        <ButtonLink variant="ghost" icon={GitHubMark} href={repositoryUrl}>
          View repository
        </ButtonLink>
      )}
      {phase === 'approved' && <ApprovedActions />}
      {!locked && phase !== 'approved' && (
        <>
          <ReportButton state={handle.state} onReport={onReport} />
          <StageActionsGuard badge>
            {phase === 'not_started' && handle.state.error === null && (
              <StartButton handle={handle} variant="secondary" />
            )}
            {phase === 'returned' && <FixRound handle={handle} />}
            {(phase === 'building' || phase === 'review') && (
              <Building handle={handle} onApprove={onApprove} />
            )}
          </StageActionsGuard>
        </>
      )}
    </>
  )
}

/** In the top bar it repeats what the page offers. */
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

/** The pull request can’t be merged: what leads on stands in the report, which the approval would only open, too. */
const isHeldUp = ({ report, current }: Pick<Stage06View, 'report' | 'current'>) =>
  report !== null && report.phase === current && report.problems.length > 0

function ReportButton({ state, onReport }: { state: Stage06View; onReport: () => void }) {
  const { phase, working, waiting, report } = state
  const current = currentPhase(state)
  const request = current?.pullRequest
  if (phase !== 'review' || working || waiting || !request || current.status === 'merged') return null
  const problems = report?.problems ?? []
  return (
    <Button
      variant={isHeldUp(state) ? 'primary' : 'secondary'}
      icon={GitPullRequest}
      title={problems.join(' · ') || `PR #${request.number}: mergeability, CI and reviews`}
      onClick={onReport}
    >
      PR #{request.number} report
      {problems.length > 0 && <span className={styles.problems}>{problems.length}</span>}
    </Button>
  )
}

/** For what a later stage has sent back. */
function FixRound({ handle }: { handle: LoadedStage06 }) {
  const { working, fixes, loopReturn, error, stage } = handle.state
  const lacks = useLacks(stage)
  const { product } = useStageAgent()
  if (working) {
    return (
      <Button
        icon={Square}
        disabled={handle.held}
        title={`Stops ${product}; the task runs again on Continue`}
        onClick={handle.stop}
      >
        Stop the fix
      </Button>
    )
  }
  if (handle.state.elsewhere) return null
  const stuck = fixes?.tasks.some(({ status }) => status === 'blocked' || status === 'failed')
  const isByHand = stuck || !loopReturn?.fixTasks
  return (
    <OnlineButton
      // After a failure the way on is to try again.
      variant={error === null ? 'primary' : 'secondary'}
      icon={stuck ? Play : Wrench}
      lacks={isByHand ? [] : lacks}
      disabled={handle.held}
      title={
        stuck
          ? 'Hands the stage back to Testing, past the findings the agent couldn’t fix'
          : 'Runs the fix tasks, then hands the stage back to Testing'
      }
      onClick={handle.start}
    >
      {isByHand ? 'Continue' : 'Fix the findings'}
    </OnlineButton>
  )
}

function Building({ handle, onApprove }: { handle: LoadedStage06; onApprove: (phase: number) => void }) {
  const { state } = handle
  return (
    <>
      <Control handle={handle} />
      {state.waiting?.reason !== 'review' && <ApproveButton handle={handle} onApprove={onApprove} />}
    </>
  )
}

function ApproveButton({ handle, onApprove }: { handle: LoadedStage06; onApprove: (phase: number) => void }) {
  const { state, busy } = handle
  const { stage, phase, waiting } = state
  const current = currentPhase(state)
  const asking = waiting?.reason === 'question'
  const question = asking && `Answer ${taskAt(state, waiting)?.label ?? 'the agent'}’s question first`
  const early = phase !== 'review' && 'Enabled once every task of the phase is done'
  const cutShort = isCutShort(state) && 'Resume first: the phase is got ready for its review'
  return (
    <OnlineButton
      variant={isHeldUp(state) ? 'secondary' : 'primary'}
      icon={Check}
      disabled={busy || asking || phase !== 'review' || Boolean(cutShort) || !current}
      title={question || early || cutShort || undefined}
      onClick={() => onApprove(current!.number)}
    >
      {current?.status === 'merged'
        ? `Approve stage ${pad2(stage.number)}`
        : `Approve phase ${current?.number ?? ''}`.trim()}
    </OnlineButton>
  )
}

/** Halts the work, or lets it go on. */
function Control({ handle }: { handle: LoadedStage06 }): ReactNode {
  const { state, held, busy } = handle
  const { working, waiting, pausing, phase, error, elsewhere } = state
  const { product } = useStageAgent()
  const stop = (label: string, title: string) => (
    <Button icon={Square} disabled={held} title={title} onClick={handle.stop}>
      {label}
    </Button>
  )
  const pause = (label: string, title?: string) => (
    <Button icon={Pause} disabled={held} title={title} onClick={handle.pause}>
      {label}
    </Button>
  )
  const lacks = useLacks(state.stage)
  const goOn = (label: string, needsAgent = true) => (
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

  const reply = working?.talking && stop('Stop reply', `Stops ${product}’s reply`)
  if (waiting?.reason === 'review') {
    const next = nextTaskIn(phaseNumbered(state, waiting.phase))
    return (
      <>
        {reply || pause('Pause run', 'Leaves the build paused here; Resume goes on later')}
        {goOn(next ? `Continue to ${next.label}` : `Finish phase ${waiting.phase}`, next !== null)}
      </>
    )
  }
  if (reply || waiting) return reply
  if (working?.fixing) return stop('Stop the fix', `Stops ${product}; the branch goes back to how it was`)
  if (working) {
    if (!working.task && !working.planning && working.phase === null) return null
    if (pausing) return stop('Stop now', `Stops ${product} now; the task runs again on Resume`)
    return (
      (working.task || working.planning) &&
      pause(`Pause after ${working.planning ? 'planning' : 'this task'}`)
    )
  }
  // The notice of the other computer, or of the failure, has the way on.
  if ((phase !== 'building' && !isCutShort(state)) || error || elsewhere) return null
  const current = currentPhase(state)
  return goOn(current?.status === 'pending' ? `Start phase ${current.number}` : 'Resume')
}
