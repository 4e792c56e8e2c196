/** What must hold before a release, row by row, and what mends a row that doesn't. */
import { Check, Play, Plug, RefreshCw, X } from 'lucide-react'
import { useNavigate } from 'react-router'
import { useOpenIntegrations } from '../../../integrations/catalog'
import { ask } from '../../../ui/data'
import { Button, List, ListRow, Loading, PaneHead, Pill, Sign } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { OnlineButton, OpenStage } from '../../common'
import { Reason } from '../../common/deploy/step-row'
import type { LoadedStage10 } from '../use-stage10'
import { awaited } from '../words'
import styles from './plan.module.css'

/** Null: it is being looked at for the first time. */
const SIGNS = { true: 'passed', false: 'failed', null: 'running' } as const

interface ChecklistProps {
  handle: LoadedStage10
  nameWidth: number
}

export function Checklist({ handle, nameWidth }: ChecklistProps) {
  const { state } = handle
  const { preflight, checking } = state
  const openIntegrations = useOpenIntegrations()
  const passed = preflight.filter(row => row.passed).length
  const hasFailed = preflight.some(row => row.passed === false)
  const isOver = preflight.length > 0 && preflight.every(row => row.passed !== null)
  return (
    <section aria-label="Pre-flight checklist">
      <PaneHead title="Pre-flight checklist">
        <span className={styles.verdict}>
          {checking ? (
            <Loading>Checking again…</Loading>
          ) : (
            // What held the release may have been mended elsewhere, or have passed by itself.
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
              {passed} of {preflight.length} passed
            </Pill>
          )}
        </span>
      </PaneHead>
      {preflight.length > 0 ? (
        <List aria-label="Pre-flight items" inset={24} nameWidth={nameWidth} className={styles.checks}>
          {preflight.map(row => (
            <ListRow
              key={row.key}
              sign={<Sign state={SIGNS[String(row.passed) as keyof typeof SIGNS]} />}
              name={row.label}
              detail={row.passed !== false || !row.detail ? row.detail : <Reason>{row.detail}</Reason>}
              detailTone={row.passed === false ? 'danger' : undefined}
              tone={row.passed === false ? 'danger' : undefined}
            >
              {row.asks !== null ? (
                <div className={styles.buttons}>
                  {row.key === 'untested_code' && row.stageNumber !== null && (
                    <RunChecks handle={handle} number={row.stageNumber} />
                  )}
                  <StageActionsGuard allow="canDeploy">
                    <Button
                      size="sm"
                      disabled={handle.isUnavailable}
                      onClick={() => handle.confirm(row.asks!)}
                    >
                      Release anyway
                    </Button>
                  </StageActionsGuard>
                </div>
              ) : row.passed === false && row.toolId ? (
                <Button size="sm" icon={Plug} onClick={() => openIntegrations(row.toolId)}>
                  Open Integrations
                </Button>
              ) : row.stageNumber !== null ? (
                <OpenStage number={row.stageNumber} size="sm" variant="secondary" />
              ) : null}
            </ListRow>
          ))}
        </List>
      ) : (
        <p className={styles.none}>The pre-flight checks run once {awaited(state)} is approved.</p>
      )}
    </section>
  )
}

/** Begins them and goes there: that stage says itself what keeps them from running. */
function RunChecks({ handle, number }: { handle: LoadedStage10; number: number }) {
  const navigate = useNavigate()
  const run = async () => {
    await ask(() => window.plovin!.stage07.start(handle.state.projectId))
    void navigate(`/pipeline/stage/${number}`)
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
