/** The buttons in the top bar of stage 09, for what can be done with the stage as a whole. */
import { Download, RefreshCw, Rocket, Sparkles, Square } from 'lucide-react'
import { useNavigate } from 'react-router'
import { pad2 } from '../../ui/format'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ApproveButton, OnlineButton, TestSettingsButton, useNeighbours } from '../common'
import type { LoadedStage09 } from './use-stage09'
import { canStart09, hasNothingToShow, leadingAction } from './words'

interface Actions09Props {
  /**
   * Carries both the state of the stage and the functions that act on it, so the buttons below
   * need no other source.
   */
  handle: LoadedStage09
  onSettings: () => void
}

/**
 * Narrows down by phase, and the order counts: a locked stage shows no buttons, one without a
 * target only the settings, and one without results the settings and the approval. Only past these
 * checks do the report and the run buttons appear.
 */
export function Actions09({ handle, onSettings }: Actions09Props) {
  const { phase, report } = handle.state
  if (phase === 'locked') return null

  const settings = <TestSettingsButton onClick={onSettings} />
  if (phase === 'no_target') return settings
  // The button for the first run stands in the middle of the page.
  if (hasNothingToShow(handle.state)) {
    // Approval keeps its place even before there are results. It stays busy until the phase is
    // “ready”.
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
      {phase === 'approved' ? (
        <ActionsAfterApproval handle={handle} />
      ) : (
        <>
          <StageActionsGuard badge>
            <RunActions handle={handle} />
          </StageActionsGuard>
          <Approve handle={handle} />
        </>
      )}
    </>
  )
}

/**
 * An approved stage can offer both a new run and the way onward. The rerun is left out when no run
 * can start, instead of being shown disabled, and the second button is left out when no stage
 * follows. Moving on only navigates, so it stands outside the guard that wraps the rerun.
 */
function ActionsAfterApproval({ handle }: { handle: LoadedStage09 }) {
  const { next } = useNeighbours()
  const navigate = useNavigate()
  return (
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
  )
}

/** Cancels the run, or begins another one. */
function RunActions({ handle }: { handle: LoadedStage09 }) {
  const { phase, elsewhere, scenarios, agent, featuresDoc } = handle.state
  // While another computer runs the validation, the page has a notice with the button that takes over.
  if (elsewhere) return null
  // During a run, cancelling takes the place of both other buttons, so neither a rerun nor a new
  // plan can be asked for from here.
  if (phase === 'running') {
    return (
      <Button variant="danger" icon={Square} disabled={handle.isUnavailable} onClick={handle.cancel}>
        Cancel run
      </Button>
    )
  }
  // Re-planning is offered only when scenarios exist already. Before that, there is no plan to
  // replace, and the plain run is enough.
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

/**
 * Shared by the bars before and after approval. It is primary only while `leadingAction` says
 * “run”, which keeps it from competing with “next” in the approved bar, since that button asks the
 * same function.
 */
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

/**
 * Approval needs the phase “ready” and no automatic fix at work, as a fix could still change what
 * is being approved. The reasons of the gate are joined one to a line. An empty list gives an
 * empty string, which `||` turns into null, meaning no reason to hold it back.
 */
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
