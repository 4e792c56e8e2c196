/** Switches a session with Plovin support on and off, and shows its state. */
import { useState } from 'react'
import type { RemoteSupportStatus } from '../../../main/mcp-support/records'
import {
  endedReasonText,
  endsInLabel,
  isSessionLive,
  remoteSupport,
  sessionLine,
  unavailableHint,
  useNow,
  useRemoteSupport,
} from '../../ui/data'
import { Button, InlineAlert, SkeletonBar, SkeletonBlock } from '../../ui/kit'
import { SwitchRow, SwitchRows } from '../switch-row'
import { CodePanel } from './code-panel'
import { StaffPanel } from './staff-panel'
import styles from './support.module.css'

/**
 * The one request that is under way, with null for none. 'start' also makes the switch run ahead
 * of the service, and 'stop' puts the spinner on the button that ends the session.
 */
type Action = 'start' | 'stop' | 'screenshot'

/**
 * Draws the two switches and, unless the phase is off, the view for that phase between them.
 * Failures go up to the parent, which shows them.
 */
export function RemoteSupportPanel({ onFailure }: { onFailure: (message: string) => void }) {
  const { loaded, status } = useRemoteSupport()
  const [busy, setBusy] = useState<Action | null>(null)
  // The switch shows the new session at once, before the service has answered.
  const isStarting = busy === 'start' && !isSessionLive(status.phase)
  // Only the copy for display changes. The old error and the old reason for ending are dropped, so
  // that neither shows while a new session starts. If the start is refused, busy goes back to null
  // and the real status shows again, with the switch off.
  const shownStatus: RemoteSupportStatus = isStarting
    ? { ...status, phase: 'connecting', lastError: null, endedReason: null }
    : status
  const isLive = isSessionLive(shownStatus.phase)
  // The clock is needed only for a countdown, so it runs just while a session is live and its end
  // is known.
  const now = useNow({ isRunning: isLive && shownStatus.expiresAt !== null })

  // This return has to stay below the hooks. React needs the same hooks in the same order on each
  // render, also once the status has loaded.
  if (!loaded) {
    return (
      <SkeletonBlock label="Loading remote support">
        <SkeletonBar className={styles.loadingRow} />
        <SkeletonBar className={styles.loadingRow} />
      </SkeletonBlock>
    )
  }

  // Runs one request at a time for the whole panel: while one is under way, others are dropped and
  // the switches are disabled. A new request must answer in the same shape as stop does, with ok
  // and, on failure, a message.
  async function act(action: Action, request: () => ReturnType<typeof remoteSupport.stop>) {
    if (busy) return
    setBusy(action)
    const answer = await request()
    setBusy(null)
    if (!answer.ok) onFailure(answer.message)
  }
  // Shared by the switch and by the button in the phase view. Dismissing an error and clearing an
  // ended session send this same request.
  const stop = () => act('stop', remoteSupport.stop)

  return (
    <SwitchRows>
      <SwitchRow
        title="Remote support"
        description={sessionLine(shownStatus, now)}
        on={isLive}
        disabled={busy !== null}
        onChange={on => (on ? act('start', remoteSupport.start) : stop())}
      />
      {shownStatus.phase !== 'off' && (
        <li className={styles.phase}>
          <PhaseView
            status={shownStatus}
            ends={endsInLabel(shownStatus.expiresAt, now)}
            stopping={busy === 'stop'}
            disabled={busy !== null}
            onStop={stop}
          />
        </li>
      )}
      <SwitchRow
        title="Pictures of this window"
        description={`Support can take a picture of this app’s window, never the rest of your screen.${isLive ? '' : ' Applies to the next session.'}`}
        on={shownStatus.groups.screenshot}
        disabled={busy !== null}
        onChange={on => act('screenshot', () => remoteSupport.setScreenshot(on))}
      />
    </SwitchRows>
  )
}

interface PhaseViewProps {
  status: RemoteSupportStatus
  /** When the session ends, in words. Null while that isn't known. */
  ends: string | null
  /**
   * True only while the stop request runs, whereas disabled is true during any request, stopping
   * included.
   */
  stopping: boolean
  disabled: boolean
  onStop: () => void
}

/**
 * Picks the view from the phase alone. It holds no state, and its only way to act is onStop.
 */
function PhaseView({ status, ends, stopping, disabled, onStop }: PhaseViewProps) {
  const { phase, staff, code, lastError, endedReason } = status
  // The button is either loading or disabled, not both. During 'stop' it gets loading true and
  // disabled false; during 'screenshot' it gets loading false and disabled true.
  const stopButton = { loading: stopping, disabled: disabled && !stopping, onClick: onStop }
  switch (phase) {
    case 'connecting':
      return (
        <SkeletonBlock label="Getting a code">
          <SkeletonBar className={styles.loadingLabel} />
          <SkeletonBar className={styles.loadingCode} />
          <SkeletonBar className={styles.loadingLabel} />
        </SkeletonBlock>
      )
    case 'waiting':
    case 'attached':
    case 'reconnecting': {
      // Both panels take these three values, so a dropped connection can be shown with or without
      // a staff member.
      const session = { code, ends, reconnecting: phase === 'reconnecting' }
      // The staff panel needs somebody to show. Without staff, an attached or reconnecting session
      // falls back to the code, and a waiting one shows the code even if the status still names
      // somebody.
      return staff && phase !== 'waiting' ? (
        <StaffPanel {...session} staff={staff} endButton={stopButton} />
      ) : (
        <CodePanel {...session} />
      )
    }
    // The message and the hint can each be missing. Filtering before the join leaves no stray
    // space or "undefined" in the text.
    case 'unavailable':
      return (
        <InlineAlert
          tone="warning"
          title="Remote support isn’t available"
          actions={
            <Button size="sm" {...stopButton}>
              Dismiss
            </Button>
          }
        >
          {[lastError?.message, unavailableHint(lastError)].filter(Boolean).join(' ')}
        </InlineAlert>
      )
    case 'ended':
      return (
        <InlineAlert
          tone="info"
          title="Session ended"
          actions={
            <Button size="sm" {...stopButton}>
              Clear
            </Button>
          }
        >
          {endedReasonText(endedReason)} Turn on remote support to get a new code.
        </InlineAlert>
      )
    // The panel doesn't render this view while the phase is off, so this case just completes the
    // switch.
    case 'off':
      return null
  }
}
