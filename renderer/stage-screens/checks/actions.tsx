/** What can be done with stage 07 as a whole, in the top bar. */
import { Check, Play, RefreshCw, Share2, Square } from 'lucide-react'
import { useCopied } from '../../ui/data'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ApprovedActions, OnlineButton, TestSettingsButton } from '../common'
import type { LoadedStage07 } from './use-stage07'
import { CHANGED_SINCE, canStart07, needsRerun } from './words'

interface Actions07Props {
  s: LoadedStage07
  onApprove: () => void
  onSettings: () => void
}

export function Actions07({ s, onApprove, onSettings }: Actions07Props) {
  const { phase, checks } = s.state
  if (phase === 'locked') return null
  const settings = <TestSettingsButton onClick={onSettings} />
  if (phase === 'approved') {
    return (
      <>
        {settings}
        <ApprovedActions
          again={
            canStart07(s.state) && (
              <OnlineButton icon={RefreshCw} disabled={s.busy} title={CHANGED_SINCE} onClick={s.start}>
                Run the checks again
              </OnlineButton>
            )
          }
        />
      </>
    )
  }
  if (phase === 'not_started' && !checks.length) return settings
  return (
    <>
      {settings}
      <ShareButton s={s} />
      <StageActionsGuard badge>
        <Control s={s} />
        {phase !== 'not_started' && <ApproveButton s={s} onApprove={onApprove} />}
      </StageActionsGuard>
    </>
  )
}

function ShareButton({ s }: { s: LoadedStage07 }) {
  const { copied, tellCopied } = useCopied()
  const share = async () => {
    if (await s.share()) tellCopied()
  }
  return (
    <Button
      variant="ghost"
      icon={copied ? Check : Share2}
      title="Copies a summary of the run (Markdown)"
      disabled={!s.state.run}
      onClick={share}
    >
      {copied ? 'Copied' : 'Share run'}
    </Button>
  )
}

/** Begins, stops or goes on. */
function Control({ s }: { s: LoadedStage07 }) {
  const { phase, run, elsewhere } = s.state
  // The notice of the other computer has the way on.
  if (elsewhere) return null
  const isOpen = run?.status === 'queued' || run?.status === 'running'
  const cancel = (
    <Button variant="danger" icon={Square} disabled={s.held} onClick={s.cancel}>
      Cancel run
    </Button>
  )
  switch (phase) {
    case 'not_started':
      return (
        <OnlineButton variant="primary" icon={Play} disabled={s.busy} onClick={s.start}>
          Run the checks again
        </OnlineButton>
      )
    case 'running':
      return cancel
    case 'interrupted':
      return (
        <>
          <OnlineButton variant="primary" icon={Play} disabled={s.busy} onClick={s.resume}>
            Resume
          </OnlineButton>
          {isOpen && cancel}
        </>
      )
    default:
      return (
        <OnlineButton
          variant={needsRerun(s.state) ? 'primary' : 'secondary'}
          icon={RefreshCw}
          disabled={s.busy}
          title="Runs every check again in a new run (dismissals carry over)"
          onClick={s.start}
        >
          Re-run all
        </OnlineButton>
      )
  }
}

function ApproveButton({ s, onApprove }: Pick<Actions07Props, 's' | 'onApprove'>) {
  const { phase, gateReasons } = s.state
  return (
    <OnlineButton
      variant="primary"
      icon={Check}
      disabled={s.held || phase !== 'ready'}
      title={gateReasons.join('\n') || undefined}
      onClick={onApprove}
    >
      Approve Build-result.md
    </OnlineButton>
  )
}
