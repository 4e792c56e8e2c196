/** The checklist before a release: a row for each condition, and in those that aren’t met a button that leads on. */
import { Check, Play, Plug, RefreshCw, X } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { Stage10View } from '../../../../main/stages/release/records'
import { useOpenIntegrations } from '../../../integrations/catalog'
import { ask } from '../../../ui/data'
import { Button, List, ListRow, Loading, PaneHead, Pill, Sign, type SignState } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { OnlineButton, OpenStage } from '../../common'
import { Reason } from '../../common/deploy/step-row'
import type { LoadedStage10 } from '../use-stage10'
import { awaitedStage } from '../words'
import styles from './plan.module.css'

type PreflightRow = Stage10View['preflight'][number]

function signOf({ passed }: PreflightRow): SignState {
  // The first check of this row is still under way.
  if (passed === null) return 'running'
  return passed ? 'passed' : 'failed'
}

interface ChecklistProps {
  handle: LoadedStage10
  nameWidth: number
}

export function Checklist({ handle, nameWidth }: ChecklistProps) {
  const { state } = handle
  const { preflight, checking } = state
  const passedCount = preflight.filter(row => row.passed).length
  const hasFailed = preflight.some(row => row.passed === false)
  const isOver = preflight.length > 0 && preflight.every(row => row.passed !== null)
  return (
    <section aria-label="Pre-flight checklist">
      <PaneHead title="Pre-flight checklist">
        <span className={styles.verdict}>
          {checking ? (
            <Loading>Checking again…</Loading>
          ) : (
            // Whatever has failed may have been put right outside the application.
            hasFailed && (
              <Button
                size="sm"
                variant="link"
                icon={RefreshCw}
                disabled={handle.busy}
                onClick={handle.reload}
              >
                Check again
              </Button>
            )
          )}
          {(isOver || hasFailed) && (
            <Pill tone={hasFailed ? 'danger' : 'success'} icon={hasFailed ? X : Check}>
              {passedCount} of {preflight.length} passed
            </Pill>
          )}
        </span>
      </PaneHead>
      {preflight.length > 0 ? (
        <List aria-label="Pre-flight items" inset={24} nameWidth={nameWidth} className={styles.checks}>
          {preflight.map(row => (
            <ListRow
              key={row.key}
              sign={<Sign state={signOf(row)} />}
              name={row.label}
              detail={row.passed !== false || !row.detail ? row.detail : <Reason>{row.detail}</Reason>}
              detailTone={row.passed === false ? 'danger' : undefined}
              tone={row.passed === false ? 'danger' : undefined}
            >
              {hasWayOn(row) && <WayOn row={row} handle={handle} />}
            </ListRow>
          ))}
        </List>
      ) : (
        <p className={styles.none}>The pre-flight checks run once {awaitedStage(state)} is approved.</p>
      )}
    </section>
  )
}

/**
 * Whether something on the screen can help with what the row tells. `asks` is what the user can confirm, to release although
 * the check has found something.
 */
const hasWayOn = ({ asks, passed, toolId, stageNumber }: PreflightRow) =>
  asks !== null || (passed === false && Boolean(toolId)) || stageNumber !== null

/** The button that leads on from a row: to release anyway, to the tool that is missing, or to another stage. */
function WayOn({ row, handle }: { row: PreflightRow; handle: LoadedStage10 }) {
  const { key, asks, passed, toolId, stageNumber } = row
  const openIntegrations = useOpenIntegrations()
  if (asks !== null) {
    return (
      <div className={styles.buttons}>
        {key === 'untested_code' && stageNumber !== null && (
          <RunChecks handle={handle} stageNumber={stageNumber} />
        )}
        <StageActionsGuard allow="canDeploy">
          <Button size="sm" disabled={handle.isUnavailable} onClick={() => handle.confirm(asks)}>
            Release anyway
          </Button>
        </StageActionsGuard>
      </div>
    )
  }
  if (passed === false && toolId) {
    return (
      <Button size="sm" icon={Plug} onClick={() => openIntegrations(toolId)}>
        Open Integrations
      </Button>
    )
  }
  return stageNumber !== null && <OpenStage number={stageNumber} size="sm" variant="secondary" />
}

/** Starts the checks of the testing stage and opens it. If they can’t run, that stage tells why. */
function RunChecks({ handle, stageNumber }: { handle: LoadedStage10; stageNumber: number }) {
  const navigate = useNavigate()
  const run = async () => {
    await ask(() => window.plovin!.stage07.start(handle.state.projectId))
    void navigate(`/pipeline/stage/${stageNumber}`)
  }
  return (
    <StageActionsGuard>
      <OnlineButton
        size="sm"
        variant={handle.state.phase === 'blocked' ? 'primary' : 'secondary'}
        icon={Play}
        disabled={handle.isUnavailable}
        onClick={run}
      >
        Run the checks
      </OnlineButton>
    </StageActionsGuard>
  )
}
