/** The loop’s rounds so far, what waits for the next one, and the banner that begins it. */
import { CircleCheck, CircleSlash, Clock, LoaderCircle, Play } from 'lucide-react'
import type { Ref } from 'react'
import type { Iteration, Project } from '../../../../main/session/records'
import { useAction } from '../../../ui/data'
import { counted, formatDate, pad2 } from '../../../ui/format'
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
  openBacklog: number
  onOpenBacklog: () => void
  /** The card of the next iteration. */
  nextRef: Ref<HTMLButtonElement>
}

export function IterationCards({
  project,
  iterations,
  loading,
  openBacklog,
  onOpenBacklog,
  nextRef,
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
          ref={nextRef}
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
  const running = status === 'running'
  const isCurrent = number === currentIteration(project)
  const complete = running && isCurrent && canStartNextIteration(project)
  const working = running && !complete
  const phrase = isCurrent ? iterationPhrase(project) : 'running'
  const [icon, look] = working
    ? phrase === 'running'
      ? [LoaderCircle, styles.spin]
      : [Clock, undefined]
    : status === 'closed'
      ? [CircleSlash, styles.closed]
      : [CircleCheck, styles.done]
  return (
    // biome-ignore lint/a11y/useSemanticElements: facts about one iteration are no set of fields
    <div
      role="group"
      aria-label={`Iteration ${number}`}
      data-status={status}
      className={cx(styles.card, running && styles.running)}
    >
      <span className={styles.head}>
        Iteration {number}
        <Icon icon={icon} className={look} />
      </span>
      <span className={styles.title}>
        {complete ? 'Complete' : titleOf(iteration, phrase, project.currentStage)}
      </span>
      <span className={styles.facts}>
        {stagesDone} / {counted(stagesTotal, 'stage')} · {counted(featureCount, 'feature')}
      </span>
      <ProgressBar
        value={stagesTotal ? stagesDone / stagesTotal : 0}
        tone={working || status === 'closed' ? 'accent' : 'success'}
        label={`Iteration ${number}, ${stagesDone} of ${stagesTotal} stages`}
      />
    </div>
  )
}

function titleOf({ status, currentStage, shippedAt }: Iteration, phrase: string, at: number) {
  if (status === 'running') {
    const words = phrase === 'running' ? `running · stage ${pad2(currentStage || at)}` : phrase
    return words.charAt(0).toUpperCase() + words.slice(1)
  }
  return status === 'closed' ? 'Closed without a release' : `Shipped ${formatDate(shippedAt)}`
}

/** A newer state of the project has overtaken the one on the screen. */
const STALE: ReadonlySet<string> = new Set(['iteration_not_shipped', 'conflict'])

interface NextIterationBannerProps {
  project: Project
  openBacklog: number
  /** The project and its lists are out of date. */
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
