/** What can be done with stage 09 as a whole, in the top bar. */
import { Download, RefreshCw, Rocket, Sparkles, Square } from 'lucide-react'
import { useNavigate } from 'react-router'
import { pad2 } from '../../ui/format'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ApproveButton, OnlineButton, TestSettingsButton, useNeighbours } from '../common'
import type { LoadedStage09 } from './use-stage09'
import { canStart09, isNew, wayOn } from './words'

interface Actions09Props {
  s: LoadedStage09
  onSettings: () => void
}

export function Actions09({ s, onSettings }: Actions09Props) {
  const { next } = useNeighbours()
  const navigate = useNavigate()
  const { phase, report } = s.state
  if (phase === 'locked') return null
  const settings = <TestSettingsButton onClick={onSettings} />
  if (phase === 'no_target') return settings
  // What runs the validation for the first time stands in the middle of the page.
  if (isNew(s.state)) {
    return (
      <>
        {settings}
        <Approve s={s} />
      </>
    )
  }
  return (
    <>
      {settings}
      <Button variant="ghost" icon={Download} disabled={!report || s.remembered} onClick={s.downloadReport}>
        Download report
      </Button>
      {phase !== 'approved' ? (
        <>
          <StageActionsGuard badge>
            <Control s={s} />
          </StageActionsGuard>
          <Approve s={s} />
        </>
      ) : (
        <>
          {canStart09(s.state) && (
            <StageActionsGuard>
              <Rerun s={s} />
            </StageActionsGuard>
          )}
          {next && (
            <Button
              variant={wayOn(s.state) === 'next' ? 'primary' : 'secondary'}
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

function Control({ s }: { s: LoadedStage09 }) {
  const { phase, elsewhere, scenarios, agent, featuresDoc } = s.state
  // The notice of the other computer has the way on.
  if (elsewhere) return null
  if (phase === 'running') {
    return (
      <Button variant="danger" icon={Square} disabled={s.held} onClick={s.cancel}>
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
          disabled={s.held || !canStart09(s.state)}
          onClick={s.replan}
        >
          Re-plan
        </OnlineButton>
      )}
      <Rerun s={s} />
    </>
  )
}

const Rerun = ({ s }: { s: LoadedStage09 }) => (
  <OnlineButton
    variant={wayOn(s.state) === 'run' ? 'primary' : 'secondary'}
    icon={RefreshCw}
    disabled={s.held || !canStart09(s.state)}
    onClick={s.start}
  >
    Re-run validation
  </OnlineButton>
)

function Approve({ s }: { s: LoadedStage09 }) {
  const { phase, gateReasons, autoFix } = s.state
  return (
    <StageActionsGuard allow="canApprove">
      <ApproveButton
        s={s}
        label="Approve and go to production"
        busy={s.held || phase !== 'ready' || autoFix.active !== null}
        held={gateReasons.join('\n') || null}
        approve={s.approve}
      />
    </StageActionsGuard>
  )
}
