/** What can be done with stage 09 as a whole, in the top bar. */
import { Download, RefreshCw, Rocket, Sparkles, Square } from 'lucide-react'
import { useNavigate } from 'react-router'
import { pad2 } from '../../ui/format'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ApproveButton, OnlineButton, TestSettingsButton, useNeighbours } from '../common'
import type { LoadedStage09 } from './use-stage09'
import { canStart09, hasNothingToShow, leadingAction } from './words'

interface Actions09Props {
  handle: LoadedStage09
  onSettings: () => void
}

export function Actions09({ handle, onSettings }: Actions09Props) {
  const { next } = useNeighbours()
  const navigate = useNavigate()
  const { phase, report } = handle.state
  if (phase === 'locked') return null
  const settings = <TestSettingsButton onClick={onSettings} />
  if (phase === 'no_target') return settings
  // What runs the validation for the first time stands in the middle of the page.
  if (hasNothingToShow(handle.state)) {
    return (
      <>
        {settings}
        <Approve handle={handle} />
      </>
    )
  }
  return (
    <>
      {settings}
      <Button
        variant="ghost"
        icon={Download}
        disabled={!report || handle.remembered}
        onClick={handle.downloadReport}
      >
        Download report
      </Button>
      {phase !== 'approved' ? (
        <>
          <StageActionsGuard badge>
            <Control handle={handle} />
          </StageActionsGuard>
          <Approve handle={handle} />
        </>
      ) : (
        <>
          {canStart09(handle.state) && (
            <StageActionsGuard>
              <Rerun handle={handle} />
            </StageActionsGuard>
          )}
          {next && (
            <Button
              variant={leadingAction(handle.state) === 'next' ? 'primary' : 'secondary'}
              icon={Rocket}
              title={`${pad2(next.number)} · ${next.name}`}
              onClick={() => navigate(`/pipeline/stage/${next.number}`)}
            >
              Go to stage {pad2(next.number)}
            </Button>
          )}
        </>
      )}
    </>
  )
}

function Control({ handle }: { handle: LoadedStage09 }) {
  const { phase, elsewhere, scenarios, agent, featuresDoc } = handle.state
  // The notice of the other computer has the way on.
  if (elsewhere) return null
  if (phase === 'running') {
    return (
      <Button variant="danger" icon={Square} disabled={handle.isUnavailable} onClick={handle.cancel}>
        Cancel run
      </Button>
    )
  }
  return (
    <>
      {scenarios.length > 0 && (
        <OnlineButton
          variant="ghost"
          icon={Sparkles}
          title={`A new run with a new plan: ${agent.product} reads ${featuresDoc} and the code again (slower, and it costs a plan). Re-run reuses the plan while ${featuresDoc} doesn’t change.`}
          disabled={handle.isUnavailable || !canStart09(handle.state)}
          onClick={handle.replan}
        >
          Re-plan
        </OnlineButton>
      )}
      <Rerun handle={handle} />
    </>
  )
}

const Rerun = ({ handle }: { handle: LoadedStage09 }) => (
  <OnlineButton
    variant={leadingAction(handle.state) === 'run' ? 'primary' : 'secondary'}
    icon={RefreshCw}
    disabled={handle.isUnavailable || !canStart09(handle.state)}
    onClick={handle.start}
  >
    Re-run validation
  </OnlineButton>
)

function Approve({ handle }: { handle: LoadedStage09 }) {
  const { phase, gateReasons, autoFix } = handle.state
  return (
    <StageActionsGuard allow="canApprove">
      <ApproveButton
        handle={handle}
        label="Approve and go to production"
        busy={handle.isUnavailable || phase !== 'ready' || autoFix.active !== null}
        disabledReason={gateReasons.join('\n') || null}
        approve={handle.approve}
      />
    </StageActionsGuard>
  )
}
