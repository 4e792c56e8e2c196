/** What a stage's row opens: its latest run with every step, its gate, and the ways to start, stop and follow it. */
import { Play, Plug, Square, SquareTerminal } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { runsIteration } from '../../../../common/iterations'
import { kindOf } from '../../../../common/stage-kinds'
import { wayOf } from '../../../../common/way-on'
import { haltOf, isInterrupted } from '../../../../common/whose-turn'
import type { Failure, Result } from '../../../../main/core/result'
import type { Project, Run, RunCheck, Stage } from '../../../../main/session/records'
import { integrationPath } from '../../../integrations/catalog'
import { type Loaded, useAction, useApi, useConnectivity, useNow } from '../../../ui/data'
import {
  AUTO_START,
  hasStageScreen,
  pad2,
  relativeTime,
  runIsActive,
  stagePath,
  toolName,
} from '../../../ui/format'
import { Button, cx, InlineAlert } from '../../../ui/kit'
import { StageActionsGuard, useStageAccess } from '../../../ui/session'
import { WAITING } from '../not-loaded'
import { CancelRunDialog } from './cancel-run-dialog'
import { CheckLine, ChecksList } from './checks'
import { GateLine } from './gate-line'
import { useMemberName } from './members'
import { runSummary, type StartBlock, startBlock, startsNext, type ToolStatuses } from './rules'
import { RunLog } from './run-log'
import styles from './stage-panel.module.css'

const RUN_POLL_MS = 15_000

interface StagePanelProps {
  project: Project
  stage: Stage
  /** Changes when there may be news of the stage's run. */
  refreshKey: string
  /** Has to load the project again. */
  onChanged: () => void
  statuses: ToolStatuses
}

export function StagePanel({ project, stage, refreshKey, onChanged, statuses }: StagePanelProps) {
  const { online } = useConnectivity()
  const loadedRun = useApi(
    'pipeline.latestRun',
    () => latestRun(project, stage),
    [project.id, stage.number],
    { asOf: refreshKey, everyMs: run => (run?.status === 'running' ? RUN_POLL_MS : null) },
  )
  const run = loadedRun.data
  const [isLogOpen, setLogOpen] = useState(false)
  const [isCanceling, setCanceling] = useState(false)

  const navigate = useNavigate()
  const screen = hasStageScreen(stage) ? stagePath(stage) : null
  const isTesting = kindOf(stage) === 'testing'
  // The stage of tests shows its log on its own screen.
  const logScreen = isTesting && screen ? `${screen}?tab=log` : null

  const start = useStartBlock(project, stage, online, statuses)
  const { startStage, isStarting, refusal, clearRefusal } = useStageStart(project, stage, screen, onChanged)

  return (
    <div className={styles.panel}>
      {run &&
        (isTesting ? (
          <RunChecks
            run={run}
            refreshKey={refreshKey}
            onOpenFindings={screen ? () => navigate(`${screen}?tab=findings`) : undefined}
          />
        ) : (
          <RunSteps run={run} />
        ))}
      {run && isLogOpen && <RunLog runId={run.id} live={runIsActive(run)} />}
      {refusal && <Refusal refusal={refusal} start={start} />}
      <div className={styles.bar}>
        <div className={styles.words}>
          {run ? <RunWords run={run} /> : <p className={styles.quiet}>{withoutRun(loadedRun, online)}</p>}
          <GateLine stage={stage} />
        </div>
        {run && (
          <Button
            variant="ghost"
            icon={SquareTerminal}
            aria-expanded={logScreen ? undefined : isLogOpen}
            onClick={() => (logScreen ? navigate(logScreen) : setLogOpen(!isLogOpen))}
          >
            {isLogOpen ? 'Hide logs' : 'View logs'}
          </Button>
        )}
        {runIsActive(run) && (
          <StageActionsGuard>
            <Button
              variant="danger"
              icon={Square}
              onClick={() => {
                clearRefusal()
                setCanceling(true)
              }}
            >
              Cancel run
            </Button>
          </StageActionsGuard>
        )}
        {start && (
          <Button
            variant={startsNext(stage, start) ? 'primary' : 'secondary'}
            icon={Play}
            loading={isStarting}
            disabled={start.reason !== null}
            title={start.reason ?? undefined}
            onClick={startStage}
          >
            {isInterrupted(stage) ? 'Resume' : 'Start'} stage {pad2(stage.number)}
          </Button>
        )}
      </div>
      {start?.reason && (
        <div className={styles.reason}>
          {/* The last run may have ended for the same reason, which stands above then. */}
          {start.reason !== shownErrorOf(run) && start.reason}
          {start.toolId && <OpenIntegrations toolId={start.toolId} />}
        </div>
      )}
      {isCanceling && run && (
        <CancelRunDialog
          stage={stage}
          run={run}
          onClose={() => {
            setCanceling(false)
            onChanged()
          }}
        />
      )}
    </div>
  )
}

/** Starts the stage and goes to its screen. `refusal` tells why the last attempt failed. */
function useStageStart(project: Project, stage: Stage, screen: string | null, onChanged: () => void) {
  const navigate = useNavigate()
  const { busy, run } = useAction<'start'>()
  const [refusal, setRefusal] = useState<Failure | null>(null)

  const startStage = async () => {
    setRefusal(null)
    const result = await run(
      'start',
      () => window.plovin!.pipeline.startStage(project.id, stage.number),
      'Couldn’t start the stage.',
    )
    // Some stages begin with what a person says on their screen, so they can only be opened.
    const beginsOnScreen = screen && !result.ok && result.error.code === 'open_stage'
    if (!result.ok && !beginsOnScreen) return setRefusal(result.error)
    onChanged()
    if (screen) await navigate(screen, { state: AUTO_START })
  }

  return { startStage, isStarting: busy !== null, refusal, clearRefusal: () => setRefusal(null) }
}

/** Why the stage couldn't be started. It leads to Integrations, unless the reason below the buttons does already. */
function Refusal({ refusal, start }: { refusal: Failure; start: StartBlock | null }) {
  const way = wayOf(refusal)
  return (
    <InlineAlert
      tone="danger"
      actions={way?.open === 'integrations' && !start?.toolId && <OpenIntegrations toolId={way.toolId} />}
    >
      {refusal.message}
    </InlineAlert>
  )
}

/** The text in place of the run's summary. */
function withoutRun({ loading, error }: Loaded<Run | null>, online: boolean) {
  if (loading) return 'Loading the run…'
  if (!error) return 'No runs yet.'
  return online ? error : WAITING
}

/** The run in progress, or else the last one. Null for a stage that hasn't run in this iteration. */
async function latestRun(project: Project, stage: Stage): Promise<Result<Run | null>> {
  const { number, currentRunId, lastRunAt } = stage
  const { pipeline } = window.plovin!
  if (currentRunId) return pipeline.getRun(currentRunId)
  if (!lastRunAt) return { ok: true, data: null }

  // Only the newest: after many iterations, it would take long to load all runs of a stage.
  const newest = await pipeline.listRuns({
    projectId: project.id,
    stage: number,
    limit: 1,
    iteration: runsIteration(project, stage),
  })
  return newest.ok ? { ok: true, data: newest.data.runs[0] ?? null } : newest
}

/** Why the stage can't be started. For a member who may start none, that is the only reason given. */
function useStartBlock(
  project: Project,
  stage: Stage,
  online: boolean,
  statuses: ToolStatuses,
): StartBlock | null {
  const access = useStageAccess()
  const block = startBlock(project, stage, online, statuses)
  return block && !access.canRun ? { reason: access.reason } : block
}

interface RunChecksProps {
  run: Run
  refreshKey: string
  onOpenFindings?: () => void
}

function RunChecks({ run, refreshKey, onOpenFindings }: RunChecksProps) {
  const checks = useApi('pipeline.getChecks', () => window.plovin!.pipeline.getChecks(run.id), [run.id], {
    asOf: refreshKey,
    everyMs: run.status === 'running' ? RUN_POLL_MS : null,
  })
  return <ChecksList checks={checks} onOpenFindings={onOpenFindings} />
}

const STEP_STATUS: Record<string, RunCheck['status']> = {
  succeeded: 'passed',
  passed: 'passed',
  done: 'passed',
  running: 'running',
  failed: 'failed',
  canceled: 'failed',
}

function RunSteps({ run }: { run: Run }) {
  if (!run.toolInvocations.length) return null
  return (
    <ul>
      {run.toolInvocations.map(({ id, toolId, status, summary, startedAt, finishedAt }) => (
        <CheckLine
          key={id}
          // A step that still counts as running after its run has ended was broken off.
          status={status === 'running' && !runIsActive(run) ? 'failed' : (STEP_STATUS[status] ?? 'queued')}
          name={toolName(toolId)}
          summary={summary}
          durationMs={startedAt && finishedAt ? Date.parse(finishedAt) - Date.parse(startedAt) : null}
        />
      ))}
    </ul>
  )
}

/** Why the run has come to nothing. */
const shownErrorOf = (run: Run | null) => (haltOf(run) && run?.error?.message) || null

function RunWords({ run }: { run: Run }) {
  const now = useNow({ everyMs: 30_000 })
  const starter = useMemberName(run.triggeredBy)
  const hasFailed = haltOf(run) === 'failed'
  const error = shownErrorOf(run)
  return (
    <>
      <p>{runSummary(run, time => relativeTime(time, now), starter)}</p>
      {error && <p className={cx(styles.error, hasFailed && styles.failed)}>{error}</p>}
    </>
  )
}

function OpenIntegrations({ toolId }: { toolId?: string }) {
  const navigate = useNavigate()
  return (
    <Button size="sm" icon={Plug} onClick={() => navigate(integrationPath(toolId))}>
      Open Integrations
    </Button>
  )
}
