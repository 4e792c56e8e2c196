/** What can be done with stage 08 as a whole, in the top bar. */
import { Check, Download, Play, Rocket, RotateCcw, Settings, Square, Undo2 } from 'lucide-react'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ApprovedActions, OnlineButton } from '../common'
import type { LoadedStage08 } from './use-stage08'
import { isFirstSetup, leadingAction, rerouteLabel, retryLabel, retryTitle } from './words'

export type Dialog08 = 'setup' | 'rollback' | 'approve'

interface Actions08Props {
  handle: LoadedStage08
  onDialog: (dialog: Dialog08) => void
}

/** While the agent works on a failure, nothing else may change it. */
export const hasToWait = (handle: LoadedStage08) =>
  handle.isUnavailable ||
  handle.state.diagnosis?.status === 'running' ||
  handle.state.agent.working !== null ||
  handle.state.autoFix.active !== null

export function Actions08({ handle, onDialog }: Actions08Props) {
  const { phase, deployment, run, elsewhere } = handle.state
  if (phase === 'locked') return null
  const hasLogs = !['setup', 'idle', 'waiting', 'approved'].includes(phase)
  return (
    <>
      {hasLogs && deployment && (run || deployment.phase) && (
        <Button
          variant="ghost"
          icon={Download}
          disabled={handle.pending || handle.remembered}
          onClick={handle.downloadLogs}
        >
          Download logs
        </Button>
      )}
      {/* The notice of the other computer has the way on. */}
      {!elsewhere && (
        <StageActionsGuard allow="canDeploy" badge={phase !== 'approved'}>
          <Control handle={handle} onDialog={onDialog} />
        </StageActionsGuard>
      )}
      {phase === 'approved' && <ApprovedActions />}
    </>
  )
}

function Control({ handle, onDialog }: Pick<Actions08Props, 'handle' | 'onDialog'>) {
  const { phase, working, early, gateReasons, stage, retryFrom, configProblem } = handle.state
  const { rollbackTarget, rollbackTargets } = handle.state
  const canRollBack = rollbackTargets.length > 0
  const held = hasToWait(handle)
  const rollBack = (
    <OnlineButton
      icon={Undo2}
      disabled={held || !canRollBack}
      title={canRollBack ? undefined : 'There’s no earlier passing deployment'}
      onClick={() => onDialog('rollback')}
    >
      {rollbackTarget || !canRollBack ? 'Roll back to previous' : 'Bring a version back'}
    </OnlineButton>
  )
  const again = (variant: 'ghost' | 'secondary' | 'primary') => (
    <OnlineButton
      variant={variant}
      icon={Rocket}
      title="Deploys the branch’s latest commit"
      disabled={held}
      onClick={handle.start}
    >
      Deploy again
    </OnlineButton>
  )
  switch (phase) {
    case 'setup':
      return (
        <Button
          // A page without any deployment has this in its middle.
          variant={isFirstSetup(handle.state) ? 'secondary' : 'primary'}
          icon={Settings}
          disabled={held || configProblem !== null}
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
        <OnlineButton variant="primary" icon={Play} disabled={held} onClick={handle.resume}>
          Resume deployment
        </OnlineButton>
      )
    case 'failed': {
      const way = leadingAction(handle.state)
      return (
        <>
          {/* A retry deploys the same commit: whoever has mended the code needs a new deployment. */}
          {way !== 'route' && !early && again('ghost')}
          {rollBack}
          {way === 'route' ? (
            <OnlineButton
              variant="primary"
              icon={Rocket}
              title="The stage’s tools changed how it deploys"
              disabled={held}
              onClick={handle.start}
            >
              {rerouteLabel(stage)}
            </OnlineButton>
          ) : (
            <OnlineButton
              variant={way === 'retry' ? 'primary' : 'secondary'}
              icon={RotateCcw}
              title={retryTitle(handle.state)}
              disabled={held || !retryFrom}
              onClick={handle.retry}
            >
              {retryLabel(handle.state)}
            </OnlineButton>
          )}
        </>
      )
    }
    case 'live': {
      const blocked = gateReasons.length > 0
      // What the conversation has changed is to be deployed first, and has its button there.
      const lead = handle.state.agent.undeployed ? 'secondary' : 'primary'
      return (
        <>
          {canRollBack && rollBack}
          {!early && again(blocked ? lead : 'secondary')}
          <OnlineButton
            variant={lead}
            icon={Check}
            disabled={held || blocked}
            title={gateReasons.join('\n') || undefined}
            onClick={() => onDialog('approve')}
          >
            Approve test deployment
          </OnlineButton>
        </>
      )
    }
    case 'approved':
      return (
        <>
          {canRollBack && rollBack}
          {again('ghost')}
        </>
      )
    default:
      return (
        <>
          {canRollBack && rollBack}
          <Deploy handle={handle} held={held} />
        </>
      )
  }
}

/** The first deployment, or the one that waits. */
function Deploy({ handle, held }: { handle: LoadedStage08; held: boolean }) {
  const { phase, pendingPhase, early, deployment } = handle.state
  if (pendingPhase) {
    return (
      <OnlineButton
        variant="primary"
        icon={Rocket}
        disabled={held}
        onClick={() => handle.deployPhase(pendingPhase.number)}
      >
        Deploy phase {pendingPhase.number}
      </OnlineButton>
    )
  }
  if (early) return null
  const version = phase === 'waiting' && deployment?.version !== '—' ? deployment?.version : null
  return (
    <OnlineButton variant="primary" icon={Rocket} disabled={held} onClick={handle.start}>
      {version ? `Deploy ${version}` : 'Deploy to test'}
    </OnlineButton>
  )
}
