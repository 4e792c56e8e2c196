/** The task on show, or the plan of a phase that has none on show. */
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
  /** The agent waits for the user’s review of it. */
  review: boolean
  /** Why it stopped stands over the panes already. */
  told: boolean
}

export function CurrentTask({ phase, task, live, elsewhere, review, told }: CurrentTaskProps) {
  if (!task) return <PhaseItself phase={phase} live={live} />
  const { label, title, file, steps, reason, status, outside, area, priority, estimate } = task
  const facts = [area, priority, estimate && `estimate ${estimate}`, file].filter(Boolean).join(' · ')
  const why = status === 'done' || told ? null : reason
  return (
    <WorkCard
      title={`${label} · ${title}`}
      hint={file ?? undefined}
      time={<TaskTime task={task} live={live} elsewhere={elsewhere} review={review} />}
    >
      {steps.length > 0 && <Steps steps={steps} live={live} />}
      {why && <Reason tone={status === 'failed' ? 'danger' : 'warning'}>{why}</Reason>}
      {outside && <Reason tone="warning">{`Written outside the checkout: ${outside.join(', ')}`}</Reason>}
      {!steps.length && !why && facts && <p title={facts}>{facts}</p>}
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

/** Before its tasks are written, or when none of them is picked. */
function PhaseItself({ phase, live }: { phase: PhaseView; live: boolean }) {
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
  const what = phase.features.join(', ') || 'this phase'
  return (
    <WorkCard
      sign={live ? 'running' : undefined}
      title={`Planning ${phaseTitle(phase)}`}
      time={live && phase.startedAt && <Running since={phase.startedAt} />}
    >
      <p>
        {live
          ? `${product} reads the specs and the codebase, then writes the VASK FEATURE specs and task files for ${what}.`
          : `The VASK FEATURE specs and task files for ${what}.`}
      </p>
    </WorkCard>
  )
}
