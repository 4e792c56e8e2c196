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
  s: LoadedStage06
  onApprove: (phase: number) => void
  onReport: () => void
}

export function Actions06({ s, onApprove, onReport }: Actions06Props) {
  const { repositoryUrl, phase, unplanned } = s.state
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
          <ReportButton state={s.state} onReport={onReport} />
          <StageActionsGuard badge>
            {phase === 'not_started' && s.state.error === null && <StartButton s={s} variant="secondary" />}
            {phase === 'returned' && <FixRound s={s} />}
            {(phase === 'building' || phase === 'review') && <Building s={s} onApprove={onApprove} />}
          </StageActionsGuard>
        </>
      )}
    </>
  )
}

/** In the top bar it repeats what the page offers. */
export const StartButton = ({
  s,
  variant = 'primary',
}: {
  s: LoadedStage06
  variant?: 'primary' | 'secondary'
}) => (
  <OnlineButton
    variant={variant}
    icon={Play}
    lacks={useLacks(s.state.stage)}
    loading={s.pending}
    disabled={s.busy && !s.pending}
    onClick={s.start}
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
function FixRound({ s }: { s: LoadedStage06 }) {
  const { working, fixes, loopReturn, error, stage } = s.state
  const lacks = useLacks(stage)
  const { product } = useStageAgent()
  if (working) {
    return (
      <Button
        icon={Square}
        disabled={s.held}
        title={`Stops ${product}; the task runs again on Continue`}
        onClick={s.stop}
      >
        Stop the fix
      </Button>
    )
  }
  if (s.state.elsewhere) return null
  const stuck = fixes?.tasks.some(({ status }) => status === 'blocked' || status === 'failed')
  const isByHand = stuck || !loopReturn?.fixTasks
  return (
    <OnlineButton
      // After a failure the way on is to try again.
      variant={error === null ? 'primary' : 'secondary'}
      icon={stuck ? Play : Wrench}
      lacks={isByHand ? [] : lacks}
      disabled={s.held}
      title={
        stuck
          ? 'Hands the stage back to Testing, past the findings the agent couldn’t fix'
          : 'Runs the fix tasks, then hands the stage back to Testing'
      }
      onClick={s.start}
    >
      {isByHand ? 'Continue' : 'Fix the findings'}
    </OnlineButton>
  )
}

function Building({ s, onApprove }: { s: LoadedStage06; onApprove: (phase: number) => void }) {
  const { state } = s
  return (
    <>
      <Control s={s} />
      {state.waiting?.reason !== 'review' && <ApproveButton s={s} onApprove={onApprove} />}
    </>
  )
}

function ApproveButton({ s, onApprove }: { s: LoadedStage06; onApprove: (phase: number) => void }) {
  const { state, busy } = s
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
function Control({ s }: { s: LoadedStage06 }): ReactNode {
  const { state, held, busy } = s
  const { working, waiting, pausing, phase, error, elsewhere } = state
  const { product } = useStageAgent()
  const stop = (label: string, title: string) => (
    <Button icon={Square} disabled={held} title={title} onClick={s.stop}>
      {label}
    </Button>
  )
  const pause = (label: string, title?: string) => (
    <Button icon={Pause} disabled={held} title={title} onClick={s.pause}>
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
      onClick={s.start}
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
