/** At the top of the pipeline's screen: the branch that its work goes to, and the buttons for the whole pipeline. */
import { Eye, GitBranch, Pause, Play } from 'lucide-react'
import { askedAt, shownStatus } from '../../../common/whose-turn'
import type { Project } from '../../../main/session/records'
import { EnvChip, StatusDot } from '../../ui/kit'
import { OnlineButton, StageActionsGuard } from '../../ui/session'
import { currentIteration, isLoopProject, iterationPhrase } from './loop/loop'
import styles from './overview.module.css'
import { defaultSelectedStage } from './waiting-stage'

interface OverviewActionsProps {
  project: Project
  toggling: boolean
  onTogglePause: () => void
  onReview: (stageNumber: number) => void
  /** Whether another button on the screen leads on, so that none here is the primary one. */
  hasOtherWayOn: boolean
}

export function OverviewActions({
  project,
  toggling,
  onTogglePause,
  onReview,
  hasOtherWayOn,
}: OverviewActionsProps) {
  const { branch, commit } = project.facts
  const base = commit ? `${branch} · ${commit.slice(0, 7)}` : branch
  const phrase = iterationPhrase(project)

  const stageNumber = defaultSelectedStage(project)
  const stage = project.stages.find(({ number }) => number === stageNumber)
  const status = stage && shownStatus(stage)
  const isDone = status === 'done'
  // A stage may also need something else from the user, as their answers. Then there is nothing to review yet.
  const isReviewable = isDone || (stage && status === 'needs_review' && !askedAt(stage))
  return (
    <>
      {isLoopProject(project) && (
        <EnvChip className={styles.iteration}>
          <StatusDot tone="accent" pulse={phrase === 'running'} /> Iteration {currentIteration(project)} ·{' '}
          {phrase}
        </EnvChip>
      )}
      <EnvChip icon={GitBranch} title={base} className={styles.branch}>
        {base}
      </EnvChip>
      <StageActionsGuard>
        <OnlineButton icon={project.paused ? Play : Pause} loading={toggling} onClick={onTogglePause}>
          {project.paused ? 'Resume pipeline' : 'Pause pipeline'}
        </OnlineButton>
      </StageActionsGuard>
      {stageNumber > 0 && (
        <OnlineButton
          variant={isDone || hasOtherWayOn ? 'secondary' : 'primary'}
          icon={Eye}
          onClick={() => onReview(stageNumber)}
        >
          {isReviewable ? 'Review' : 'Go to'} stage {stageNumber}
        </OnlineButton>
      )}
    </>
  )
}
