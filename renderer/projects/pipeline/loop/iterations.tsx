/** The loop’s rounds so far, what waits for the next one, and the banner that begins it. */
import { CircleCheck, CircleSlash, Clock, LoaderCircle, Play } from 'lucide-react'
import type { Ref } from 'react'
import type { Iteration, Project } from '../../../../main/session/records'
import { useAction } from '../../../ui/data'
import { capitalized, counted, formatDate, pad2 } from '../../../ui/format'
import { cx, Icon, InlineAlert, ProgressBar } from '../../../ui/kit'
import { OnlineButton, StageActionsGuard } from '../../../ui/session'
import styles from './iterations.module.css'
import {
  canStartNextIteration,
  currentIteration,
  iterationPhrase,
  nextIteration,
  nextIterationNote,
} from './loop'

interface IterationCardsProps {
  project: Project
  iterations: readonly Iteration[]
  loading: boolean
  /** How many items of the backlog are open. */
  openBacklog: number
  onOpenBacklog: () => void
  /** Gets the button on the next iteration's card, which opens the backlog. */
  backlogButtonRef: Ref<HTMLButtonElement>
}

export function IterationCards({
  project,
  iterations,
  loading,
  openBacklog,
  onOpenBacklog,
  backlogButtonRef,
}: IterationCardsProps) {
  if (loading && !iterations.length) return <p className={styles.quiet}>Loading iterations…</p>
  const next = nextIteration(project)
  return (
    <div className={styles.cards}>
      {iterations
        .toSorted((a, b) => a.number - b.number)
        .map(iteration => (
          <IterationCard key={iteration.id} iteration={iteration} project={project} />
        ))}
      <div className={cx(styles.card, styles.next)}>
        <button
          ref={backlogButtonRef}
          type="button"
          title="Open the backlog"
          className={cx(styles.head, styles.open)}
          onClick={onOpenBacklog}
        >
          Iteration {next}
          <Icon icon={Clock} />
        </button>
        <span className={styles.title}>Queued</span>
        <span className={styles.facts}>{openBacklog} features waiting in backlog</span>
        <ProgressBar value={0} label={`Iteration ${next}, queued`} />
      </div>
    </div>
  )
}

function IterationCard({ iteration, project }: { iteration: Iteration; project: Project }) {
  const { number, status, stagesDone, stagesTotal, featureCount } = iteration
  const isRunning = status === 'running'
  const isCurrent = number === currentIteration(project)
  // It counts as running until the next one starts, also when all of its stages are done.
  const isComplete = isRunning && isCurrent && canStartNextIteration(project)
  const isWorking = isRunning && !isComplete
  const phrase = isCurrent ? iterationPhrase(project) : 'running'
  return (
    // biome-ignore lint/a11y/useSemanticElements: facts about one iteration are no set of fields
    <div
      role="group"
      aria-label={`Iteration ${number}`}
      data-status={status}
      className={cx(styles.card, isRunning && styles.running)}
    >
      <span className={styles.head}>
        Iteration {number}
        {isWorking ? <WorkingIcon phrase={phrase} /> : <EndedIcon isClosed={status === 'closed'} />}
      </span>
      <span className={styles.title}>
        {isComplete ? 'Complete' : titleOf(iteration, phrase, project.currentStage)}
      </span>
      <span className={styles.facts}>
        {stagesDone} / {counted(stagesTotal, 'stage')} · {counted(featureCount, 'feature')}
      </span>
      <ProgressBar
        value={stagesTotal ? stagesDone / stagesTotal : 0}
        tone={isWorking || status === 'closed' ? 'accent' : 'success'}
        label={`Iteration ${number}, ${stagesDone} of ${stagesTotal} stages`}
      />
    </div>
  )
}

const WorkingIcon = ({ phrase }: { phrase: string }) =>
  phrase === 'running' ? <Icon icon={LoaderCircle} className={styles.spin} /> : <Icon icon={Clock} />

const EndedIcon = ({ isClosed }: { isClosed: boolean }) =>
  isClosed ? (
    <Icon icon={CircleSlash} className={styles.closed} />
  ) : (
    <Icon icon={CircleCheck} className={styles.done} />
  )

/** `projectStage` is the number of the stage that the project is at, for an iteration that doesn't know its own. */
function titleOf({ status, currentStage, shippedAt }: Iteration, phrase: string, projectStage: number) {
  if (status === 'closed') return 'Closed without a release'
  if (status !== 'running') return `Shipped ${formatDate(shippedAt)}`
  if (phrase === 'running') return `Running · stage ${pad2(currentStage || projectStage)}`
  return capitalized(phrase)
}

/** Codes of errors which say that the project has changed since it was loaded. */
const STALE: ReadonlySet<string> = new Set(['iteration_not_shipped', 'conflict'])

interface NextIterationBannerProps {
  project: Project
  openBacklog: number
  /** Has to load the project, its iterations and its backlog again. */
  onStarted: () => void
}

export function NextIterationBanner({ project, openBacklog, onStarted }: NextIterationBannerProps) {
  const { busy, error, run } = useAction<'start'>()
  const { title, body } = nextIterationNote(project, openBacklog)
  const next = nextIteration(project)

  const start = async () => {
    const result = await run(
      'start',
      () => window.plovin!.pipeline.startIteration(project.id),
      `Couldn’t start iteration ${next}.`,
    )
    if (result.ok || STALE.has(result.error.code)) onStarted()
  }

  return (
    <>
      <InlineAlert
        variant="banner"
        tone="success"
        title={title}
        actions={
          <StageActionsGuard>
            <OnlineButton variant="primary" icon={Play} loading={busy !== null} onClick={start}>
              Start iteration {next}
            </OnlineButton>
          </StageActionsGuard>
        }
      >
        {body}
      </InlineAlert>
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
    </>
  )
}
