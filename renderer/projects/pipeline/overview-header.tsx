/** The head of the pipeline: what it is, how far it has come, and what holds all of it. */
import { Play } from 'lucide-react'
import { standingOf } from '../../../common/whose-turn'
import type { Project } from '../../../main/session/records'
import { InlineAlert, PageHeader, SegmentedControl, SegmentedProgress, segmentOf } from '../../ui/kit'
import { OnlineButton, StageActionsGuard } from '../../ui/session'
import { isLoopProject } from './loop/loop'
import { templateLabel } from './loop/loop-phases-card'
import styles from './overview.module.css'
import { progressLabel } from './stages/rules'

/**
 * `as const` keeps each value a literal, so that it fits `PipelineView` and not just any string.
 * It also makes the array readonly, which is why the control is given a copy. The values here and
 * the type below have to change together.
 */
const VIEWS = [
  { value: 'list', label: 'List' },
  { value: 'loop', label: 'Loop' },
] as const

type PipelineView = 'list' | 'loop'

interface OverviewHeaderProps {
  project: Project
  view: PipelineView
  /** Null when the project can only be shown as a list. */
  onView: ((view: PipelineView) => void) | null
  toggling: boolean
  onResume: () => void
  /**
   * Shown apart from the notice about the pause, so a failed resume leaves both on the screen.
   */
  error: string | null
}

/**
 * Holds no state: the caller owns the view, the pause and the error. The bar of progress is left
 * out in the loop view.
 */
export function OverviewHeader({ project, view, onView, toggling, onResume, error }: OverviewHeaderProps) {
  return (
    <>
      <PageHeader
        title="Pipeline"
        subtitle={subtitleOf(project)}
        aside={
          <div className={styles.aside}>
            {onView && <SegmentedControl label="View" options={[...VIEWS]} value={view} onChange={onView} />}
            {view === 'list' && <Progress project={project} />}
          </div>
        }
      />
      {project.paused && (
        <InlineAlert
          tone="warning"
          title="The pipeline is paused."
          actions={
            <StageActionsGuard>
              <OnlineButton size="sm" icon={Play} loading={toggling} onClick={onResume}>
                Resume
              </OnlineButton>
            </StageActionsGuard>
          }
        >
          No stage can start, and approving a stage doesn’t move the pipeline forward, until you resume it.
        </InlineAlert>
      )}
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
    </>
  )
}

/**
 * `isLoopProject` decides on the wording. A pipeline that runs once and has 10 stages begins with
 * "10 stages from premise to production", and its name isn't repeated there.
 */
const subtitleOf = (project: Project) =>
  isLoopProject(project)
    ? `${project.name} · ${templateLabel(project)} · every release goes around the loop once.`
    : `${project.stages.length} stages from premise to production. Each stage runs its tools and produces one artifact you approve before moving on.`

/**
 * `segments` and `titles` are matched by position, so both have to come from `project.stages` in
 * the same order and without filtering. The second title may read "2. Features". The label is
 * given three times: as text, as the tooltip for when the text is cut, and as the name of the bar.
 */
function Progress({ project }: { project: Project }) {
  const label = progressLabel(project)
  return (
    <div className={styles.progress}>
      <p title={label} className={styles.progressLabel}>
        {label}
      </p>
      <SegmentedProgress
        segments={project.stages.map(stage => segmentOf(standingOf(stage)))}
        titles={project.stages.map(({ number, name }) => `${number}. ${name}`)}
        label={label}
      />
    </div>
  )
}
