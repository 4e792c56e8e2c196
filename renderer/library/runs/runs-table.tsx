/** One row a run. Its name leads to the stage. */
import { memo } from 'react'
import { shownStatus } from '../../../common/whose-turn'
import type { Project, Run, StageKind } from '../../../main/session/records'
import { useMemberName } from '../../projects/pipeline/stages/members'
import { useProjects } from '../../ui/data'
import { formatCost, formatDateTime, formatDuration, pad2 } from '../../ui/format'
import { cx, StatusDot, Table, TBody, TD, TH, THead, TR } from '../../ui/kit'
import { RUN_STATUS } from './run-words'
import styles from './runs-screen.module.css'

interface RunsTableProps {
  runs: readonly Run[]
  details: ReadonlyMap<string, Project>
  /** Stays the same function. */
  onOpen: (run: Run) => void
}

export function RunsTable({ runs, details, onOpen }: RunsTableProps) {
  const { projects, loading } = useProjects()
  const names = new Map(projects.map(({ id, name }) => [id, name]))
  const nameless = loading ? '—' : 'Deleted project'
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
          const project = details.get(run.projectId)
          return (
            <RunRow
              key={run.id}
              run={run}
              projectName={project?.name ?? names.get(run.projectId) ?? nameless}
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

const GONE = 'Removed stage'

const stageOf = (project: Project | undefined, { stageNumber }: Run) =>
  project?.stages.find(({ number }) => number === stageNumber)

/** Null until the project is known. */
export const nameOf = (project: Project | undefined, run: Run): string | null =>
  project && !run.stageNumber ? GONE : (stageOf(project, run)?.name ?? null)

/** "07 · Testing" */
export const stageOfRun = (run: Run, name: string | null): string =>
  [run.stageNumber && pad2(run.stageNumber), name].filter(Boolean).join(' · ')

interface RunRowProps extends Pick<RunsTableProps, 'onOpen'> {
  run: Run
  projectName: string
  /** Null until it is known where the run leads to. */
  stageName: string | null
  kind: StageKind | undefined
  /** The project's runs are told apart by their iterations, too. */
  inLoop: boolean
}

const RunRow = memo(function RunRow({ run, projectName, stageName, kind, inLoop, onOpen }: RunRowProps) {
  const { status, error, trigger, triggeredBy } = run
  const member = useMemberName(triggeredBy)
  const startedBy = trigger === 'auto' ? 'Automatically' : (member ?? '—')
  const stage = stageOfRun(run, stageName)
  const { label, tone } = RUN_STATUS[shownStatus({ ...run, kind })]
  const words = (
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
  return (
    <TR className={cx(styles.row, stageName !== null && styles.leads)}>
      <TD>
        {stageName === null ? (
          <div className={styles.run}>{words}</div>
        ) : (
          <button
            type="button"
            title={stageName === GONE ? 'Open the run' : 'Open the stage'}
            className={styles.run}
            onClick={() => onOpen(run)}
          >
            {words}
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
