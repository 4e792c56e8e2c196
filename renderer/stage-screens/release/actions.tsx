/** What can be done with stage 10 as a whole, in the top bar. */
import {
  CalendarClock,
  ExternalLink,
  Globe,
  RefreshCw,
  Rocket,
  RotateCcw,
  Settings,
  Square,
  Undo2,
} from 'lucide-react'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { OnlineButton } from '../common'
import { afterCut, hasBegun, hasNewer, isThrough, nameOf } from './standing'
import type { LoadedStage10 } from './use-stage10'

export type Dialog10 = 'confirm' | 'schedule' | 'rollback' | 'redeploy' | 'setup' | 'notes'

export interface Actions10Props {
  s: LoadedStage10
  onDialog: (dialog: Dialog10) => void
}

export function Actions10({ s, onDialog }: Actions10Props) {
  const { phase, testUrl, production, elsewhere } = s.state
  const isLocked = phase === 'locked'
  return (
    <>
      {!isLocked && (
        <Button variant="ghost" icon={ExternalLink} disabled={!testUrl} onClick={s.openTest}>
          Open test environment
        </Button>
      )}
      {production.live && production.url && (
        <Button variant="ghost" icon={Globe} title={`Open ${production.url}`} onClick={s.openProduction}>
          Open production
        </Button>
      )}
      {/* The notice of the other computer has the way on. */}
      {!elsewhere && (!isLocked || production.previous || s.state.redeploy) && (
        <StageActionsGuard allow="canDeploy" badge>
          <Control s={s} onDialog={onDialog} />
        </StageActionsGuard>
      )}
    </>
  )
}

function Control({ s, onDialog }: Actions10Props) {
  const { phase, working, production, configProblem } = s.state
  // Whoever finds the live version bad must not have to bring the stage in order first.
  const rollBack = production.previous && (
    <OnlineButton
      icon={Undo2}
      title={`Back to ${nameOf(s.state, production.previous.version)}`}
      disabled={s.held}
      onClick={() => onDialog('rollback')}
    >
      Roll back
    </OnlineButton>
  )
  switch (phase) {
    case 'locked':
      return (
        <>
          {rollBack}
          <Redeploy s={s} onDialog={onDialog} />
        </>
      )
    case 'running':
      return (
        <Button
          variant="danger"
          icon={Square}
          disabled={s.held || working?.activity === 'Canceling…'}
          onClick={s.cancel}
        >
          Cancel
        </Button>
      )
    case 'setup':
      return (
        <>
          {rollBack}
          <Button
            variant="primary"
            icon={Settings}
            disabled={s.held || configProblem !== null}
            onClick={() => onDialog('setup')}
          >
            Set up production
          </Button>
        </>
      )
    case 'interrupted': {
      if (isThrough(s.state)) {
        return (
          <>
            {rollBack}
            <OnlineButton variant="primary" icon={Rocket} disabled={s.held} onClick={s.retry}>
              Finish the release
            </OnlineButton>
          </>
        )
      }
      const { before, undo, isWayBack, canRetry } = afterCut(s.state)
      return (
        <>
          {production.previous?.version !== before && rollBack}
          {canRetry && (
            <OnlineButton
              variant={isWayBack ? 'primary' : 'secondary'}
              icon={RotateCcw}
              disabled={s.held}
              onClick={s.retry}
            >
              Retry
            </OnlineButton>
          )}
          <Button
            variant={isWayBack ? 'secondary' : 'primary'}
            icon={Undo2}
            title="Undoes what the release had changed when it was cut off"
            disabled={s.held}
            onClick={s.cancel}
          >
            {undo}
          </Button>
        </>
      )
    }
    default:
      return (
        <>
          {rollBack}
          <Releases s={s} onDialog={onDialog} />
        </>
      )
  }
}

/** Whatever keeps the next version from going out. */
function Redeploy({ s, onDialog }: Actions10Props) {
  const { redeploy } = s.state
  if (!redeploy) return null
  return (
    <OnlineButton
      icon={RefreshCw}
      title={`Deploy ${nameOf(s.state, redeploy.version)} again with the current setup`}
      disabled={s.held}
      onClick={() => onDialog('redeploy')}
    >
      Redeploy
    </OnlineButton>
  )
}

/** A new version goes out, or the live one once more. */
function Releases({ s, onDialog }: Actions10Props) {
  const { phase, blockers, schedule, image, deployment } = s.state
  const isHeld = s.held || blockers.length > 0
  const reasons = blockers.join('\n') || undefined
  const failed = phase === 'failed'
  const canRetry = failed && hasBegun(s.state)
  const isSame = canRetry && image?.version === deployment?.version
  // It goes out by itself; what has missed its time has its own button, in the notice that says so.
  const isPlanned = schedule !== null && schedule.version === image?.version
  // Whoever has just gone back from a version isn't led to it again.
  const isTempting = !isSame && !isPlanned && !(phase === 'live' && deployment?.rollbackOf)
  return (
    <>
      <Redeploy s={s} onDialog={onDialog} />
      {(phase !== 'live' || hasNewer(s.state)) && (
        <>
          <OnlineButton
            variant={failed || phase === 'live' ? 'ghost' : 'secondary'}
            icon={CalendarClock}
            title={schedule ? 'A release is already scheduled.' : reasons}
            disabled={isHeld || schedule !== null}
            onClick={() => onDialog('schedule')}
          >
            Schedule for later
          </OnlineButton>
          <OnlineButton
            variant={isTempting ? 'primary' : 'secondary'}
            icon={Rocket}
            title={reasons}
            disabled={isHeld}
            onClick={() => onDialog('confirm')}
          >
            Deploy to production
          </OnlineButton>
        </>
      )}
      {canRetry && (
        <OnlineButton
          variant={isSame ? 'primary' : 'secondary'}
          icon={RotateCcw}
          disabled={s.held}
          onClick={s.retry}
        >
          Retry from failed step
        </OnlineButton>
      )}
    </>
  )
}
