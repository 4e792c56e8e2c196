/** The card over the output: it tells of the selected task, or of the phase’s planning when no task is selected. */
import type { PhaseView, TaskView } from '../../../../main/stages/build/phases/records'
import { duration, relativeTime } from '../../../ui/format'
import { Elapsed, useStageAgent } from '../../common'
import { phaseTitle, taskLabel } from '../words'
import { Steps } from './steps'
import { Reason, WorkCard } from './work-card'

interface CurrentTaskProps {
  phase: PhaseView
  task: TaskView | null
  live: boolean
  /** Another computer works on the stage. */
  elsewhere: boolean
  /** The agent has finished the task, and waits for the user’s review before the next one. */
  review: boolean
  /** A notice over the panes says already why the task has stopped. */
  isReasonShown: boolean
}

export function CurrentTask({ phase, task, live, elsewhere, review, isReasonShown }: CurrentTaskProps) {
  if (!task) return <PhasePlan phase={phase} live={live} />
  const { label, title, file, steps, reason, status, outside, area, priority, estimate } = task
  const facts = [area, priority, estimate && `estimate ${estimate}`, file].filter(Boolean).join(' · ')
  const visibleReason = status === 'done' || isReasonShown ? null : reason
  return (
    <WorkCard
      title={`${label} · ${title}`}
      hint={file ?? undefined}
      time={<TaskTime task={task} live={live} elsewhere={elsewhere} review={review} />}
    >
      {steps.length > 0 && <Steps steps={steps} live={live} />}
      {visibleReason && <Reason tone={status === 'failed' ? 'danger' : 'warning'}>{visibleReason}</Reason>}
      {outside && <Reason tone="warning">{`Written outside the checkout: ${outside.join(', ')}`}</Reason>}
      {!steps.length && !visibleReason && facts && <p title={facts}>{facts}</p>}
    </WorkCard>
  )
}

type TaskTimeProps = Pick<CurrentTaskProps, 'live' | 'elsewhere' | 'review'> & { task: TaskView }

function TaskTime({ task, live, elsewhere, review }: TaskTimeProps) {
  const { status, startedAt, finishedAt, question, dependsOn } = task
  if (live) return startedAt ? <Running since={startedAt} /> : 'starting'
  if (status === 'done' && finishedAt) {
    return review && startedAt
      ? `finished in ${duration(Date.parse(finishedAt) - Date.parse(startedAt))}`
      : `done ${relativeTime(finishedAt)}`
  }
  if (question) return 'waiting for your answer'
  if (status === 'pending') {
    return dependsOn.length ? `after ${dependsOn.map(taskLabel).join(', ')}` : 'not started'
  }
  if (status === 'in_progress') return elsewhere ? 'in progress' : 'interrupted'
  return status === 'canceled' ? 'skipped' : status
}

export const Running = ({ since }: { since: string }) => (
  <>
    running <Elapsed since={since} />
  </>
)

/** For a phase whose tasks aren’t written yet, or of which no task is selected. */
function PhasePlan({ phase, live }: { phase: PhaseView; live: boolean }) {
  const { product } = useStageAgent()
  if (phase.status === 'merged') {
    return (
      <WorkCard sign="done" title={`${phaseTitle(phase)} · merged`}>
        <p>
          {phase.tasks.length
            ? 'Pick a task on the left to see its terminal.'
            : 'No VASK tasks were recorded for this phase.'}
        </p>
      </WorkCard>
    )
  }
  const features = phase.features.join(', ') || 'this phase'
  return (
    <WorkCard
      sign={live ? 'running' : undefined}
      title={`Planning ${phaseTitle(phase)}`}
      time={live && phase.startedAt && <Running since={phase.startedAt} />}
    >
      <p>
        {live
          ? `${product} reads the specs and the codebase, then writes the VASK FEATURE specs and task files for ${features}.`
          : `The VASK FEATURE specs and task files for ${features}.`}
      </p>
    </WorkCard>
  )
}
