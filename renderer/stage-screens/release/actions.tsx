/** The buttons in the top bar of stage 10: they start, stop, undo or repeat a release, and open what is deployed. */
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
import { areStepsDone, hasBegun, hasNewerVersion, nameOf, waysAfterInterruption } from './words'

export type Dialog10 = 'confirm' | 'schedule' | 'rollback' | 'redeploy' | 'setup' | 'notes'

interface Actions10Props {
  handle: LoadedStage10
  onDialog: (dialog: Dialog10) => void
}

export function Actions10({ handle, onDialog }: Actions10Props) {
  const { phase, testUrl, production, elsewhere } = handle.state
  // The live version can still be looked after while the stage is locked: those buttons are in the right pane.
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
      {/* When another computer works on the release, the notice that says so has the buttons. */}
      {!elsewhere && (
        <StageActionsGuard allow="canDeploy" badge>
          <PhaseButtons handle={handle} onDialog={onDialog} />
        </StageActionsGuard>
      )}
    </>
  )
}

/** The buttons that fit what the release is at. */
function PhaseButtons({ handle, onDialog }: Actions10Props) {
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
    case 'interrupted':
      return <InterruptedButtons handle={handle} />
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
          <RedeployButton handle={handle} onDialog={onDialog} />
          {hasNewerVersion(handle.state) && <ReleaseButtons handle={handle} onDialog={onDialog} />}
        </>
      )
    default:
      return <ReleaseButtons handle={handle} onDialog={onDialog} />
  }
}

/** Goes on with a release that was interrupted, or undoes it. */
function InterruptedButtons({ handle }: Pick<Actions10Props, 'handle'>) {
  if (areStepsDone(handle.state)) {
    return (
      <OnlineButton variant="primary" icon={Rocket} disabled={handle.isUnavailable} onClick={handle.retry}>
        Finish the release
      </OnlineButton>
    )
  }
  const { undoLabel, isRollback, canRetry } = waysAfterInterruption(handle.state)
  return (
    <>
      {canRetry && (
        <OnlineButton
          variant={isRollback ? 'primary' : 'secondary'}
          icon={RotateCcw}
          disabled={handle.isUnavailable}
          onClick={handle.retry}
        >
          Retry
        </OnlineButton>
      )}
      <Button
        variant={isRollback ? 'secondary' : 'primary'}
        icon={Undo2}
        title="Undoes what the release had changed when it was cut off"
        disabled={handle.isUnavailable}
        onClick={handle.cancel}
      >
        {undoLabel}
      </Button>
    </>
  )
}

function RedeployButton({ handle, onDialog }: Actions10Props) {
  const { redeploy } = handle.state
  if (!redeploy) return null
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

/** Releases the tested version, now or later, or goes on with a release that has failed. */
function ReleaseButtons({ handle, onDialog }: Actions10Props) {
  const { phase, blockers, schedule, image, deployment } = handle.state
  const isDisabled = handle.isUnavailable || blockers.length > 0
  const reasons = blockers.join('\n') || undefined
  const hasFailed = phase === 'failed'

  const canRetry = hasFailed && hasBegun(handle.state)
  const isSameVersion = canRetry && image?.version === deployment?.version
  // A scheduled version goes out by itself. When its time has passed, the notice about that has the primary button.
  const isPlanned = schedule !== null && schedule.version === image?.version
  // After a rollback, the tested version may be the one that was just given up: nobody is led to it again.
  const isDeployPrimary = !isSameVersion && !isPlanned && !(phase === 'live' && deployment?.rollbackOf)
  return (
    <>
      <OnlineButton
        variant={hasFailed || phase === 'live' ? 'ghost' : 'secondary'}
        icon={CalendarClock}
        title={schedule ? 'A release is already scheduled.' : reasons}
        disabled={isDisabled || schedule !== null}
        onClick={() => onDialog('schedule')}
      >
        Schedule for later
      </OnlineButton>
      <OnlineButton
        variant={isDeployPrimary ? 'primary' : 'secondary'}
        icon={Rocket}
        title={reasons}
        disabled={isDisabled}
        onClick={() => onDialog('confirm')}
      >
        Deploy to production
      </OnlineButton>
      {canRetry && (
        <OnlineButton
          variant={isSameVersion ? 'primary' : 'secondary'}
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
