/** Switches a session on and off, and shows how it stands. */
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

type Action = 'start' | 'stop' | 'screenshot'

export function RemoteSupportPanel({ onFailure }: { onFailure: (message: string) => void }) {
  const { loaded, status } = useRemoteSupport()
  const [busy, setBusy] = useState<Action | null>(null)
  // The switch answers at once, whatever the service needs.
  const starting = busy === 'start' && !isSessionLive(status.phase)
  const shown: RemoteSupportStatus = starting
    ? { ...status, phase: 'connecting', lastError: null, endedReason: null }
    : status
  const live = isSessionLive(shown.phase)
  const now = useNow({ isRunning: live && shown.expiresAt !== null })

  if (!loaded) {
    return (
      <SkeletonBlock label="Loading remote support">
        <SkeletonBar className={styles.loadingRow} />
        <SkeletonBar className={styles.loadingRow} />
      </SkeletonBlock>
    )
  }

  async function act(action: Action, request: () => ReturnType<typeof remoteSupport.stop>) {
    if (busy) return
    setBusy(action)
    const answer = await request()
    setBusy(null)
    if (!answer.ok) onFailure(answer.message)
  }
  const stop = () => act('stop', remoteSupport.stop)

  return (
    <SwitchRows>
      <SwitchRow
        title="Remote support"
        description={sessionLine(shown, now)}
        on={live}
        disabled={busy !== null}
        onChange={on => (on ? act('start', remoteSupport.start) : stop())}
      />
      {shown.phase !== 'off' && (
        <li className={styles.phase}>
          <PhaseView
            status={shown}
            ends={endsInLabel(shown.expiresAt, now)}
            stopping={busy === 'stop'}
            disabled={busy !== null}
            onStop={stop}
          />
        </li>
      )}
      <SwitchRow
        title="Pictures of this window"
        description={`Support can take a picture of this app’s window, never the rest of your screen.${live ? '' : ' Applies to the next session.'}`}
        on={shown.groups.screenshot}
        disabled={busy !== null}
        onChange={on => act('screenshot', () => remoteSupport.setScreenshot(on))}
      />
    </SwitchRows>
  )
}

interface PhaseViewProps {
  status: RemoteSupportStatus
  /** When the session ends, if that is known. */
  ends: string | null
  stopping: boolean
  disabled: boolean
  onStop: () => void
}

function PhaseView({ status, ends, stopping, disabled, onStop }: PhaseViewProps) {
  const { phase, staff, code, lastError, endedReason } = status
  const stop = { loading: stopping, disabled: disabled && !stopping, onClick: onStop }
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
      const reconnecting = phase === 'reconnecting'
      return staff && phase !== 'waiting' ? (
        <StaffPanel {...{ staff, code, ends, reconnecting }} end={stop} />
      ) : (
        <CodePanel {...{ code, ends, reconnecting }} />
      )
    }
    case 'unavailable':
      return (
        <InlineAlert
          tone="warning"
          title="Remote support isn’t available"
          actions={
            <Button size="sm" {...stop}>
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
            <Button size="sm" {...stop}>
              Clear
            </Button>
          }
        >
          {endedReasonText(endedReason)} Turn on remote support to get a new code.
        </InlineAlert>
      )
    case 'off':
      return null
  }
}
