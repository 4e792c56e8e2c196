/** What a stage's row opens: its latest run with every step, its gate, and the ways to start, stop and follow it. */
import { Play, Plug, Square, SquareTerminal } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { runsIteration } from '../../../../common/iterations'
import { kindOf } from '../../../../common/stage-kinds'
import { wayOf } from '../../../../common/way-on'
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
  /** Another one when there may be news of the stage. */
  refreshKey: string
  /** The project is out of date. */
  onChanged: () => void
  statuses: ToolStatuses
}

export function StagePanel({ project, stage, refreshKey, onChanged, statuses }: StagePanelProps) {
  const { online } = useConnectivity()
  const loaded = useApi('pipeline.latestRun', () => latestRun(project, stage), [project.id, stage.number], {
    asOf: refreshKey,
    everyMs: run => (run?.status === 'running' ? RUN_POLL_MS : null),
  })
  const run = loaded.data

  const navigate = useNavigate()
  const [logOpen, setLogOpen] = useState(false)
  const [canceling, setCanceling] = useState(false)
  const [refusal, setRefusal] = useState<Failure | null>(null)
  const { busy, run: act } = useAction<'start'>()
  const start = useStartBlock(project, stage, online, statuses)
  const way = wayOf(refusal)
  const screen = hasStageScreen(stage) ? stagePath(stage) : null
  const testing = kindOf(stage) === 'testing'
  const number = pad2(stage.number)

  const startStage = async () => {
    setRefusal(null)
    const result = await act(
      'start',
      () => window.plovin!.pipeline.startStage(project.id, stage.number),
      'Couldn’t start the stage.',
    )
    // Some begin with what a person says on their screen.
    const beginsThere = screen && !result.ok && result.error.code === 'open_stage'
    if (!result.ok && !beginsThere) return setRefusal(result.error)
    onChanged()
    if (screen) await navigate(screen, { state: AUTO_START })
  }

  return (
    <div className={styles.panel}>
      {run &&
        (testing ? (
          <RunChecks
            run={run}
            refreshKey={refreshKey}
            onOpenFindings={screen ? () => navigate(`${screen}?tab=findings`) : undefined}
          />
        ) : (
          <RunSteps run={run} />
        ))}
      {run && logOpen && <RunLog runId={run.id} live={runIsActive(run)} />}
      {refusal && (
        <InlineAlert
          tone="danger"
          actions={way?.open === 'integrations' && !start?.toolId && <OpenIntegrations toolId={way.toolId} />}
        >
          {refusal.message}
        </InlineAlert>
      )}
      <div className={styles.bar}>
        <div className={styles.words}>
          {run ? <RunWords run={run} /> : <p className={styles.quiet}>{withoutRun(loaded, online)}</p>}
          <GateLine stage={stage} />
        </div>
        {run && (
          <Button
            variant="ghost"
            icon={SquareTerminal}
            aria-expanded={testing && screen ? undefined : logOpen}
            onClick={() => (testing && screen ? navigate(`${screen}?tab=log`) : setLogOpen(!logOpen))}
          >
            {logOpen ? 'Hide logs' : 'View logs'}
          </Button>
        )}
        {runIsActive(run) && (
          <StageActionsGuard>
            <Button
              variant="danger"
              icon={Square}
              onClick={() => {
                setRefusal(null)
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
            loading={busy !== null}
            disabled={start.reason !== null}
            title={start.reason ?? undefined}
            onClick={startStage}
          >
            Start stage {number}
          </Button>
        )}
      </div>
      {start?.reason && (
        <div className={styles.reason}>
          {start.reason}
          {start.toolId && <OpenIntegrations toolId={start.toolId} />}
        </div>
      )}
      {canceling && run && (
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

function withoutRun({ loading, error }: Loaded<Run | null>, online: boolean) {
  if (loading) return 'Loading the run…'
  if (!error) return 'No runs yet.'
  return online ? error : WAITING
}

/** The run in progress, else the last one; null for a stage that hasn't run in this iteration. */
async function latestRun(project: Project, stage: Stage): Promise<Result<Run | null>> {
  const { number, currentRunId, lastRunAt } = stage
  const { pipeline } = window.plovin!
  if (currentRunId) return pipeline.getRun(currentRunId)
  if (!lastRunAt) return { ok: true, data: null }
  // After many iterations, a stage has had more runs than one wants to wait for.
  const newest = await pipeline.listRuns({
    projectId: project.id,
    stage: number,
    limit: 1,
    iteration: runsIteration(project, stage),
  })
  return newest.ok ? { ok: true, data: newest.data.runs[0] ?? null } : newest
}

/** What the member may not start at all needs no other reason. */
function useStartBlock(...stage: Parameters<typeof startBlock>): StartBlock | null {
  const access = useStageAccess()
  const block = startBlock(...stage)
  return block && !access.canRun ? { reason: access.reason } : block
}

interface RunChecksProps {
  run: Run
  refreshKey: string
  onOpenFindings?: () => void
}

function RunChecks({ run, refreshKey, ...list }: RunChecksProps) {
  const checks = useApi('pipeline.getChecks', () => window.plovin!.pipeline.getChecks(run.id), [run.id], {
    asOf: refreshKey,
    everyMs: run.status === 'running' ? RUN_POLL_MS : null,
  })
  return <ChecksList checks={checks} {...list} />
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
          // A step that the run left behind doesn't run any more.
          status={status === 'running' && !runIsActive(run) ? 'failed' : (STEP_STATUS[status] ?? 'queued')}
          name={toolName(toolId)}
          summary={summary}
          durationMs={startedAt && finishedAt ? Date.parse(finishedAt) - Date.parse(startedAt) : null}
        />
      ))}
    </ul>
  )
}

function RunWords({ run }: { run: Run }) {
  const now = useNow({ everyMs: 30_000 })
  const starter = useMemberName(run.triggeredBy)
  const failed = run.status === 'failed'
  return (
    <>
      <p>{runSummary(run, time => relativeTime(time, now), starter)}</p>
      {(failed || run.status === 'canceled') && run.error?.message && (
        <p className={cx(styles.error, failed && styles.failed)}>{run.error.message}</p>
      )}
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
