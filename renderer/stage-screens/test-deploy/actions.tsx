/** The buttons in the top bar of stage 08, for what can be done with the stage as a whole. */
import { Check, Download, Play, Rocket, RotateCcw, Settings, Square, Undo2 } from 'lucide-react'
import { Button, type ButtonProps } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ApprovedActions, OnlineButton } from '../common'
import type { LoadedStage08 } from './use-stage08'
import { isFirstSetup, leadingAction, rerouteLabel, retryLabel, retryTitle } from './words'

export type Dialog08 = 'setup' | 'rollback' | 'approve'

interface Actions08Props {
  handle: LoadedStage08
  /** Opens the dialog. */
  onDialog: (dialog: Dialog08) => void
}

/** Whether the user has to wait before changing or deploying anything: the stage is unavailable, or an agent works on a failure. */
export const hasToWait = (handle: LoadedStage08) =>
  handle.isUnavailable ||
  handle.state.diagnosis?.status === 'running' ||
  handle.state.agent.working !== null ||
  handle.state.autoFix.active !== null

export function Actions08({ handle, onDialog }: Actions08Props) {
  const { phase, deployment, run, elsewhere } = handle.state
  if (phase === 'locked') return null
  const canHaveLogs = !['setup', 'idle', 'waiting', 'approved'].includes(phase)
  return (
    <>
      {canHaveLogs && deployment && (run || deployment.phase) && (
        <Button
          variant="ghost"
          icon={Download}
          disabled={handle.pending || handle.remembered}
          onClick={handle.downloadLogs}
        >
          Download logs
        </Button>
      )}
      {/* While another computer deploys, the page has a notice with the button that takes over. */}
      {!elsewhere && (
        <StageActionsGuard allow="canDeploy" badge={phase !== 'approved'}>
          <PhaseActions handle={handle} onDialog={onDialog} />
        </StageActionsGuard>
      )}
      {phase === 'approved' && <ApprovedActions />}
    </>
  )
}

/** What leads on from where the stage is now. */
function PhaseActions({ handle, onDialog }: Actions08Props) {
  const { phase, working, configProblem, rollbackTargets } = handle.state
  const canRollBack = rollbackTargets.length > 0
  switch (phase) {
    case 'setup':
      return (
        <Button
          // Before the first setup, the same button stands in the middle of the page, and is the primary one there.
          variant={isFirstSetup(handle.state) ? 'secondary' : 'primary'}
          icon={Settings}
          disabled={hasToWait(handle) || configProblem !== null}
          onClick={() => onDialog('setup')}
        >
          Set up the environment
        </Button>
      )
    case 'running':
      return (
        <Button
          variant="danger"
          icon={Square}
          disabled={handle.isUnavailable || working?.activity === 'Canceling…'}
          onClick={handle.cancel}
        >
          Cancel deployment
        </Button>
      )
    case 'interrupted':
      return (
        <OnlineButton variant="primary" icon={Play} disabled={hasToWait(handle)} onClick={handle.resume}>
          Resume deployment
        </OnlineButton>
      )
    case 'failed':
      return <ActionsAfterFailure handle={handle} onDialog={onDialog} />
    case 'live':
      return <ActionsWhileLive handle={handle} onDialog={onDialog} />
    case 'approved':
      return (
        <>
          {canRollBack && <RollBackButton handle={handle} onDialog={onDialog} />}
          <DeployAgainButton handle={handle} variant="ghost" />
        </>
      )
    default:
      return (
        <>
          {canRollBack && <RollBackButton handle={handle} onDialog={onDialog} />}
          <DeployButton handle={handle} />
        </>
      )
  }
}

function ActionsAfterFailure({ handle, onDialog }: Actions08Props) {
  const { early, stage, retryFrom } = handle.state
  const leading = leadingAction(handle.state)
  if (leading === 'route') {
    return (
      <>
        <RollBackButton handle={handle} onDialog={onDialog} />
        <OnlineButton
          variant="primary"
          icon={Rocket}
          title="The stage’s tools changed how it deploys"
          disabled={hasToWait(handle)}
          onClick={handle.start}
        >
          {rerouteLabel(stage)}
        </OnlineButton>
      </>
    )
  }
  return (
    <>
      {/* A retry deploys the same commit, so whoever has changed the code needs a new deployment. */}
      {!early && <DeployAgainButton handle={handle} variant="ghost" />}
      <RollBackButton handle={handle} onDialog={onDialog} />
      <OnlineButton
        variant={leading === 'retry' ? 'primary' : 'secondary'}
        icon={RotateCcw}
        title={retryTitle(handle.state)}
        disabled={hasToWait(handle) || !retryFrom}
        onClick={handle.retry}
      >
        {retryLabel(handle.state)}
      </OnlineButton>
    </>
  )
}

function ActionsWhileLive({ handle, onDialog }: Actions08Props) {
  const { early, gateReasons, rollbackTargets, agent } = handle.state
  const canApprove = gateReasons.length === 0
  // What the conversation with the agent has changed is to be deployed first. The primary button for that stands beside it.
  const leadingVariant = agent.undeployed ? 'secondary' : 'primary'
  return (
    <>
      {rollbackTargets.length > 0 && <RollBackButton handle={handle} onDialog={onDialog} />}
      {!early && <DeployAgainButton handle={handle} variant={canApprove ? 'secondary' : leadingVariant} />}
      <OnlineButton
        variant={leadingVariant}
        icon={Check}
        disabled={hasToWait(handle) || !canApprove}
        title={gateReasons.join('\n') || undefined}
        onClick={() => onDialog('approve')}
      >
        Approve test deployment
      </OnlineButton>
    </>
  )
}

function RollBackButton({ handle, onDialog }: Actions08Props) {
  const { rollbackTarget, rollbackTargets } = handle.state
  const canRollBack = rollbackTargets.length > 0
  return (
    <OnlineButton
      icon={Undo2}
      disabled={hasToWait(handle) || !canRollBack}
      title={canRollBack ? undefined : 'There’s no earlier passing deployment'}
      onClick={() => onDialog('rollback')}
    >
      {rollbackTarget || !canRollBack ? 'Roll back to previous' : 'Bring a version back'}
    </OnlineButton>
  )
}

interface DeployAgainButtonProps {
  handle: LoadedStage08
  variant: ButtonProps['variant']
}

const DeployAgainButton = ({ handle, variant }: DeployAgainButtonProps) => (
  <OnlineButton
    variant={variant}
    icon={Rocket}
    title="Deploys the branch’s latest commit"
    disabled={hasToWait(handle)}
    onClick={handle.start}
  >
    Deploy again
  </OnlineButton>
)

/** Begins the first deployment, or the one that waits for the user. */
function DeployButton({ handle }: { handle: LoadedStage08 }) {
  const { phase, pendingPhase, early, deployment } = handle.state
  if (pendingPhase) {
    return (
      <OnlineButton
        variant="primary"
        icon={Rocket}
        disabled={hasToWait(handle)}
        onClick={() => handle.deployPhase(pendingPhase.number)}
      >
        Deploy phase {pendingPhase.number}
      </OnlineButton>
    )
  }
  // Before testing is approved, only merged phases can be deployed.
  if (early) return null
  const version = phase === 'waiting' && deployment?.version !== '—' ? deployment?.version : null
  return (
    <OnlineButton variant="primary" icon={Rocket} disabled={hasToWait(handle)} onClick={handle.start}>
      {version ? `Deploy ${version}` : 'Deploy to test'}
    </OnlineButton>
  )
}
