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
import type { LoadedStage10 } from './use-stage10'
import { afterCut, asksForRedeploy, hasBegun, hasNewer, isThrough, nameOf } from './words'

export type Dialog10 = 'confirm' | 'schedule' | 'rollback' | 'redeploy' | 'setup' | 'notes'

interface Actions10Props {
  handle: LoadedStage10
  onDialog: (dialog: Dialog10) => void
}

export function Actions10({ handle, onDialog }: Actions10Props) {
  const { phase, testUrl, production, elsewhere } = handle.state
  // What is live can be looked after beside the steps, whatever the stage waits for.
  if (phase === 'locked') return null
  return (
    <>
      <Button variant="ghost" icon={ExternalLink} disabled={!testUrl} onClick={handle.openTest}>
        Open test environment
      </Button>
      {production.live && production.url && (
        <Button variant="ghost" icon={Globe} title={`Open ${production.url}`} onClick={handle.openProduction}>
          Open production
        </Button>
      )}
      {/* The notice of the other computer has the way on. */}
      {!elsewhere && (
        <StageActionsGuard allow="canDeploy" badge>
          <Control handle={handle} onDialog={onDialog} />
        </StageActionsGuard>
      )}
    </>
  )
}

function Control({ handle, onDialog }: Actions10Props) {
  const { phase, working, production, configProblem } = handle.state
  switch (phase) {
    case 'running':
      return (
        <Button
          variant="danger"
          icon={Square}
          disabled={handle.isUnavailable || working?.activity === 'Canceling…'}
          onClick={handle.cancel}
        >
          Cancel
        </Button>
      )
    case 'setup':
      return (
        <Button
          variant="primary"
          icon={Settings}
          disabled={handle.isUnavailable || configProblem !== null}
          onClick={() => onDialog('setup')}
        >
          Set up production
        </Button>
      )
    case 'interrupted': {
      if (isThrough(handle.state)) {
        return (
          <OnlineButton
            variant="primary"
            icon={Rocket}
            disabled={handle.isUnavailable}
            onClick={handle.retry}
          >
            Finish the release
          </OnlineButton>
        )
      }
      const { undo, isWayBack, canRetry } = afterCut(handle.state)
      return (
        <>
          {canRetry && (
            <OnlineButton
              variant={isWayBack ? 'primary' : 'secondary'}
              icon={RotateCcw}
              disabled={handle.isUnavailable}
              onClick={handle.retry}
            >
              Retry
            </OnlineButton>
          )}
          <Button
            variant={isWayBack ? 'secondary' : 'primary'}
            icon={Undo2}
            title="Undoes what the release had changed when it was cut off"
            disabled={handle.isUnavailable}
            onClick={handle.cancel}
          >
            {undo}
          </Button>
        </>
      )
    }
    case 'live':
      return (
        <>
          {production.previous && (
            <OnlineButton
              icon={Undo2}
              title={`Back to ${nameOf(handle.state, production.previous.version)}`}
              disabled={handle.isUnavailable}
              onClick={() => onDialog('rollback')}
            >
              Roll back
            </OnlineButton>
          )}
          <Redeploy handle={handle} onDialog={onDialog} />
          {hasNewer(handle.state) && <Releases handle={handle} onDialog={onDialog} />}
        </>
      )
    default:
      return <Releases handle={handle} onDialog={onDialog} />
  }
}

/** Where the setup has changed since, the notice that says so has the button. */
function Redeploy({ handle, onDialog }: Actions10Props) {
  const { redeploy } = handle.state
  if (!redeploy || asksForRedeploy(redeploy)) return null
  return (
    <OnlineButton
      icon={RefreshCw}
      title={`Deploy ${nameOf(handle.state, redeploy.version)} again with the current setup`}
      disabled={handle.isUnavailable}
      onClick={() => onDialog('redeploy')}
    >
      Redeploy
    </OnlineButton>
  )
}

/** A new version goes out, or the failed one goes on. */
function Releases({ handle, onDialog }: Actions10Props) {
  const { phase, blockers, schedule, image, deployment } = handle.state
  const isHeld = handle.isUnavailable || blockers.length > 0
  const reasons = blockers.join('\n') || undefined
  const failed = phase === 'failed'
  const canRetry = failed && hasBegun(handle.state)
  const isSame = canRetry && image?.version === deployment?.version
  // A planned version goes out by itself; one that has missed its time has its own button, in the notice that says so.
  const isPlanned = schedule !== null && schedule.version === image?.version
  // After going back from a version, the user isn't led to it again.
  const isTempting = !isSame && !isPlanned && !(phase === 'live' && deployment?.rollbackOf)
  return (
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
      {canRetry && (
        <OnlineButton
          variant={isSame ? 'primary' : 'secondary'}
          icon={RotateCcw}
          disabled={handle.isUnavailable}
          onClick={handle.retry}
        >
          Retry from failed step
        </OnlineButton>
      )}
    </>
  )
}
