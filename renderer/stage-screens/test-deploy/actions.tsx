/** What can be done with stage 08 as a whole, in the top bar. */
import { Check, Download, Play, Rocket, RotateCcw, Settings, Square, Undo2 } from 'lucide-react'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ApprovedActions, OnlineButton } from '../common'
import type { LoadedStage08 } from './use-stage08'
import { isNew, rerouteLabel, retryLabel, retryTitle, wayOn } from './words'

export type Dialog08 = 'setup' | 'rollback' | 'approve'

interface Actions08Props {
  s: LoadedStage08
  onDialog: (dialog: Dialog08) => void
}

/** While the agent works on a failure, nothing else may change it. */
export const isHeld = (s: LoadedStage08) =>
  s.held ||
  s.state.diagnosis?.status === 'running' ||
  s.state.agent.working !== null ||
  s.state.autoFix.active !== null

export function Actions08({ s, onDialog }: Actions08Props) {
  const { phase, deployment, run, elsewhere } = s.state
  if (phase === 'locked') return null
  const hasLogs = !['setup', 'idle', 'waiting', 'approved'].includes(phase)
  return (
    <>
      {hasLogs && deployment && (run || deployment.phase) && (
        <Button variant="ghost" icon={Download} disabled={s.pending || s.remembered} onClick={s.downloadLogs}>
          Download logs
        </Button>
      )}
      {/* The notice of the other computer has the way on. */}
      {!elsewhere && (
        <StageActionsGuard allow="canDeploy" badge={phase !== 'approved'}>
          <Control s={s} onDialog={onDialog} />
        </StageActionsGuard>
      )}
      {phase === 'approved' && <ApprovedActions />}
    </>
  )
}

function Control({ s, onDialog }: Pick<Actions08Props, 's' | 'onDialog'>) {
  const { phase, working, early, gateReasons, stage, retryFrom, configProblem } = s.state
  const { rollbackTarget, rollbackTargets } = s.state
  const canRollBack = rollbackTargets.length > 0
  const held = isHeld(s)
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
      onClick={s.start}
    >
      Deploy again
    </OnlineButton>
  )
  switch (phase) {
    case 'setup':
      return (
        <Button
          // A page without any deployment has this in its middle.
          variant={isNew(s.state) ? 'secondary' : 'primary'}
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
          disabled={s.held || working?.activity === 'Canceling…'}
          onClick={s.cancel}
        >
          Cancel deployment
        </Button>
      )
    case 'interrupted':
      return (
        <OnlineButton variant="primary" icon={Play} disabled={held} onClick={s.resume}>
          Resume deployment
        </OnlineButton>
      )
    case 'failed': {
      const way = wayOn(s.state)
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
              onClick={s.start}
            >
              {rerouteLabel(stage)}
            </OnlineButton>
          ) : (
            <OnlineButton
              variant={way === 'retry' ? 'primary' : 'secondary'}
              icon={RotateCcw}
              title={retryTitle(s.state)}
              disabled={held || !retryFrom}
              onClick={s.retry}
            >
              {retryLabel(s.state)}
            </OnlineButton>
          )}
        </>
      )
    }
    case 'live': {
      const blocked = gateReasons.length > 0
      // What the conversation has changed is to be deployed first, and has its button there.
      const lead = s.state.agent.undeployed ? 'secondary' : 'primary'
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
          <Deploy s={s} held={held} />
        </>
      )
  }
}

/** The first deployment, or the one that waits. */
function Deploy({ s, held }: { s: LoadedStage08; held: boolean }) {
  const { phase, pendingPhase, early, deployment } = s.state
  if (pendingPhase) {
    return (
      <OnlineButton
        variant="primary"
        icon={Rocket}
        disabled={held}
        onClick={() => s.deployPhase(pendingPhase.number)}
      >
        Deploy phase {pendingPhase.number}
      </OnlineButton>
    )
  }
  if (early) return null
  const version = phase === 'waiting' && deployment?.version !== '—' ? deployment?.version : null
  return (
    <OnlineButton variant="primary" icon={Rocket} disabled={held} onClick={s.start}>
      {version ? `Deploy ${version}` : 'Deploy to test'}
    </OnlineButton>
  )
}
