/** The table of runs, with one row for each. Its first cell leads to the run's stage. */
import { memo } from 'react'
import { standingOf } from '../../../common/whose-turn'
import type { Project, Run, StageKind } from '../../../main/session/records'
import { useMemberName } from '../../projects/pipeline/stages/members'
import { useProjects } from '../../ui/data'
import { formatCost, formatDateTime, formatDuration, pad2 } from '../../ui/format'
import { cx, StatusDot, Table, TBody, TD, TH, THead, TR } from '../../ui/kit'
import { RUN_STATUS } from './run-words'
import styles from './runs-screen.module.css'

interface RunsTableProps {
  runs: readonly Run[]
  /** The projects that are loaded, by their ids. */
  details: ReadonlyMap<string, Project>
  /** Has to stay the same function, so that rows aren't drawn again for nothing. */
  onOpen: (run: Run) => void
}

/**
 * Looks up what each row needs from its project and hands it on as plain values, not as the
 * project or the whole map. When details arrive for one project, the memoized rows of the others
 * get equal props and aren't drawn again.
 */
export function RunsTable({ runs, details, onOpen }: RunsTableProps) {
  const { projects, loading } = useProjects()
  const projectNames = new Map(projects.map(({ id, name }) => [id, name]))
  // A project missing from the list counts as deleted only once the list is loaded. Until then a
  // dash is shown, so that no existing project is called deleted for a moment.
  const unknownName = loading ? '—' : 'Deleted project'
  return (
    <Table aria-label="Runs" className={styles.table}>
      <THead>
        <tr>
          <TH>Run</TH>
          <TH className={styles.status}>Status</TH>
          <TH className={styles.started}>Started</TH>
          <TH className={cx(styles.duration, styles.figure)}>Duration</TH>
          <TH className={cx(styles.cost, styles.figure)}>Cost</TH>
          <TH className={styles.by}>Started by</TH>
        </tr>
      </THead>
      <TBody>
        {runs.map(run => {
          // Undefined until the details are there. The name then comes from the list of projects,
          // which may be loaded sooner, but stage, kind and loop have to wait.
          const project = details.get(run.projectId)
          return (
            <RunRow
              key={run.id}
              run={run}
              projectName={project?.name ?? projectNames.get(run.projectId) ?? unknownName}
              stageName={nameOf(project, run)}
              kind={stageOf(project, run)?.kind}
              inLoop={project?.pipelineKind === 'loop'}
              onOpen={onOpen}
            />
          )
        })}
      </TBody>
    </Table>
  )
}

/**
 * Also compared with in the row, to choose the button's title, so `nameOf` has to answer this very
 * text.
 */
const REMOVED_STAGE = 'Removed stage'

const stageOf = (project: Project | undefined, { stageNumber }: Run) =>
  project?.stages.find(({ number }) => number === stageNumber)

/** The name of the run's stage. Null until the project is loaded. */
export function nameOf(project: Project | undefined, run: Run): string | null {
  // The stage number 0 marks a run whose stage was removed. This is said only once the project is
  // loaded, so the row becomes a button at the same time as the others of its project.
  if (project && !run.stageNumber) return REMOVED_STAGE
  return stageOf(project, run)?.name ?? null
}

/** "07 · Testing" */
export const runStageLabel = (run: Run, name: string | null): string =>
  [run.stageNumber && pad2(run.stageNumber), name].filter(Boolean).join(' · ')

interface RunRowProps extends Pick<RunsTableProps, 'onOpen'> {
  run: Run
  projectName: string
  /** Null until the project is loaded. Until then, the run leads nowhere. */
  stageName: string | null
  /**
   * Undefined as long as the stage isn't found. The run's standing is then worked out without it.
   */
  kind: StageKind | undefined
  /** Whether the project runs in a loop. The row then also says which iteration the run belongs to. */
  inLoop: boolean
}

/**
 * Memoized, so that loading another page draws the new rows and leaves the old ones alone: the
 * later page is appended, and the runs before it remain the same objects.
 */
const RunRow = memo(function RunRow({ run, projectName, stageName, kind, inLoop, onOpen }: RunRowProps) {
  const { status, error, trigger, triggeredBy } = run
  const memberName = useMemberName(triggeredBy)
  // The trigger is looked at first, so an automatic run never shows a member, even if one is
  // recorded. The dash stands for a member without a known name.
  const startedBy = trigger === 'auto' ? 'Automatically' : (memberName ?? '—')
  const stage = runStageLabel(run, stageName)
  // The label follows from the run's standing and not straight from its status, which is why
  // "Interrupted" can appear though no run has that status. Each standing needs an entry in
  // RUN_STATUS, or taking the label from it would throw.
  const { label, tone } = RUN_STATUS[standingOf({ ...run, kind, run })]
  // Made once for both forms of the first cell, so the text stays the same when the plain block
  // turns into a button.
  const description = (
    <>
      <span title={projectName} className={styles.project}>
        {projectName}
      </span>
      <span className={styles.place}>
        <span title={stage} className={styles.stage}>
          {stage}
        </span>
        <span>
          {' '}
          · Run #{run.number}
          {inLoop && ` · Iteration ${run.iteration}`}
        </span>
      </span>
    </>
  )
  // The style of a row that leads somewhere hangs on the same condition as the button below. The
  // two have to change together.
  return (
    <TR className={cx(styles.row, stageName !== null && styles.leads)}>
      <TD>
        {stageName === null ? (
          <div className={styles.run}>{description}</div>
        ) : (
          <button
            type="button"
            title={stageName === REMOVED_STAGE ? 'Open the run' : 'Open the stage'}
            className={styles.run}
            onClick={() => onOpen(run)}
          >
            {description}
          </button>
        )}
      </TD>
      <TD>
        <StatusDot
          tone={tone}
          title={status === 'failed' || status === 'canceled' ? error?.message : run.waitsFor}
          className={styles.dot}
        >
          {label}
        </StatusDot>
      </TD>
      <TD className={styles.value}>{formatDateTime(run.startedAt)}</TD>
      <TD className={cx(styles.value, styles.figure)}>{formatDuration(run.durationMs)}</TD>
      <TD className={cx(styles.value, styles.figure)}>{formatCost(run.cost?.amount) ?? '—'}</TD>
      <TD>
        <span title={startedBy} className={styles.member}>
          {startedBy}
        </span>
      </TD>
    </TR>
  )
})
