/** The buttons in the top bar of stage 07: they run, stop or share the checks, and approve their results. */
import { Check, Play, RefreshCw, Share2, Square } from 'lucide-react'
import { useCopied } from '../../ui/data'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ApprovedActions, OnlineButton, TestSettingsButton } from '../common'
import type { LoadedStage07 } from './use-stage07'
import { CHANGED_SINCE, canStart07, needsRerun } from './words'

/**
 * Chooses the top-bar buttons of the checks stage from its phase. A locked stage has none, an
 * approved one has the settings and perhaps a new run, and one that has neither started nor got
 * any checks has the settings alone. In the other phases sharing comes first, then the run buttons
 * and the approval inside one guard. Running, stopping and sharing go straight to the handle,
 * while approval and settings are left to the caller's callbacks.
 */
interface Actions07Props {
  handle: LoadedStage07
  onApprove: () => void
  onSettings: () => void
}

export function Actions07({ handle, onApprove, onSettings }: Actions07Props) {
  const { phase, checks } = handle.state
  if (phase === 'locked') return null
  const settings = <TestSettingsButton onClick={onSettings} />
  if (phase === 'approved') {
    return (
      <>
        {settings}
        <ApprovedActions
          again={
            canStart07(handle.state) && (
              <OnlineButton
                icon={RefreshCw}
                disabled={handle.busy}
                title={CHANGED_SINCE}
                onClick={handle.start}
              >
                Run the checks again
              </OnlineButton>
            )
          }
        />
      </>
    )
  }
  // A canceled run can leave the phase at `not_started` with checks still there. It passes this
  // line, so that its results can be shared and the checks started again from the bar.
  if (phase === 'not_started' && !checks.length) return settings
  return (
    <>
      {settings}
      <ShareButton handle={handle} />
      <StageActionsGuard badge>
        <RunButtons handle={handle} />
        {phase !== 'not_started' && <ApproveButton handle={handle} onApprove={onApprove} />}
      </StageActionsGuard>
    </>
  )
}

function ShareButton({ handle }: { handle: LoadedStage07 }) {
  const { copied, tellCopied } = useCopied()
  // The button says “Copied” after `handle.share()` has answered with something truthy, so a share
  // that failed doesn't claim success.
  const share = async () => {
    if (await handle.share()) tellCopied()
  }
  return (
    <Button
      variant="ghost"
      icon={copied ? Check : Share2}
      title="Copies a summary of the run (Markdown)"
      disabled={!handle.state.run}
      onClick={share}
    >
      {copied ? 'Copied' : 'Share run'}
    </Button>
  )
}

/** Starts the checks, stops them, or goes on with them. */
function RunButtons({ handle }: { handle: LoadedStage07 }) {
  const { phase, run, elsewhere } = handle.state
  // When another computer runs the checks, the notice that says so has the buttons.
  if (elsewhere) return null
  // An interrupted stage may have a run that is still open or one that has already ended, for
  // example as failed. Both can be resumed, but “Cancel run” is added just for the open one.
  const hasOpenRun = run?.status === 'queued' || run?.status === 'running'
  const cancelButton = (
    <Button variant="danger" icon={Square} disabled={handle.isUnavailable} onClick={handle.cancel}>
      Cancel run
    </Button>
  )
  switch (phase) {
    case 'not_started':
      return (
        <OnlineButton variant="primary" icon={Play} disabled={handle.busy} onClick={handle.start}>
          Run the checks again
        </OnlineButton>
      )
    case 'running':
      return cancelButton
    case 'interrupted':
      return (
        <>
          <OnlineButton variant="primary" icon={Play} disabled={handle.busy} onClick={handle.resume}>
            Resume
          </OnlineButton>
          {hasOpenRun && cancelButton}
        </>
      )
    // `Actions07` has already returned for locked and approved, so this serves phases such as
    // `review` and `ready`. The button is the primary one when the results need another run, and
    // steps back otherwise.
    default:
      return (
        <OnlineButton
          variant={needsRerun(handle.state) ? 'primary' : 'secondary'}
          icon={RefreshCw}
          disabled={handle.busy}
          title="Runs every check again in a new run (dismissals carry over)"
          onClick={handle.start}
        >
          Re-run all
        </OnlineButton>
      )
  }
}

/**
 * The reasons that hold up the approval become the tooltip, one per line. With no reasons the join
 * gives an empty string, which `||` turns into no title at all.
 */
function ApproveButton({ handle, onApprove }: Pick<Actions07Props, 'handle' | 'onApprove'>) {
  const { phase, gateReasons } = handle.state
  return (
    <OnlineButton
      variant="primary"
      icon={Check}
      disabled={handle.isUnavailable || phase !== 'ready'}
      title={gateReasons.join('\n') || undefined}
      onClick={onApprove}
    >
      Approve Build-result.md
    </OnlineButton>
  )
}
