/** Says over every screen that the connection is gone, what that means, and when it is back. */
import { RefreshCw, Wifi, WifiOff, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { checkConnectivity, countedTime, useConnectivity, useLater, useNow } from '../../data'
import { OS } from '../../format'
import { Banner, Button, dragRegion, noDragRegion } from '../../kit'

/** For so long it is said that the connection is back. */
const RESTORED_MS = 10_000

export function ConnectivityBanner() {
  const state = useConnectivity()
  const { online, since } = state
  const offlineSince = useRef<number>(null)
  /** How long the connection was gone, while it is said that it is back. */
  const [offlineMs, setOfflineMs] = useState<number | null>(null)

  useEffect(() => {
    if (!online) {
      offlineSince.current ??= since
      setOfflineMs(null)
    } else if (offlineSince.current !== null) {
      setOfflineMs(since - offlineSince.current)
      offlineSince.current = null
    }
  }, [online, since])

  useLater(offlineMs !== null, RESTORED_MS, () => setOfflineMs(null))

  if (!online) return <OfflineBanner state={state} />
  return offlineMs !== null && <RestoredBanner offlineMs={offlineMs} onDismiss={() => setOfflineMs(null)} />
}

function OfflineBanner({ state }: { state: ReturnType<typeof useConnectivity> }) {
  const { silentServer, since, nextCheckAt, checking } = state
  const now = useNow()
  const secondsToCheck = Math.ceil(((nextCheckAt ?? 0) - now) / 1000)
  const retry = checking ? 'checking…' : retryText(secondsToCheck)
  return (
    <Banner
      tone="warning"
      icon={WifiOff}
      title={silentServer ? `${silentServer} doesn’t answer.` : 'No internet connection.'}
      description={`Running stages continue on ${OS.thisDevice}; new stages can’t start and changes wait until you reconnect.`}
      meta={
        // The banner is read out when it appears, its clock is not.
        <span aria-live="off">
          Offline {countedTime(Math.max(0, Math.floor((now - since) / 1000)))} · {retry}
        </span>
      }
      action={
        <Button
          size="sm"
          icon={RefreshCw}
          loading={checking}
          onClick={checkConnectivity}
          className={noDragRegion}
        >
          Retry now
        </Button>
      }
      className={dragRegion}
    />
  )
}

const retryText = (seconds: number) => (seconds > 0 ? `retry in ${seconds}s` : 'retrying…')

function RestoredBanner({ offlineMs, onDismiss }: { offlineMs: number; onDismiss: () => void }) {
  return (
    <Banner
      tone="success"
      icon={Wifi}
      title="Connection restored."
      description={`You were offline for ${offlineTime(offlineMs)}. The pipeline data was reloaded.`}
      action={
        <Button variant="ghost" size="sm" icon={X} onClick={onDismiss}>
          Dismiss
        </Button>
      }
    />
  )
}

/** 42s; 1m 5s; 2m; 1h 0m */
export function offlineTime(ms: number): string {
  const total = Math.max(1, Math.round(ms / 1000))
  const hours = Math.floor(total / 3600)
  const minutes = Math.floor(total / 60) % 60
  const seconds = total % 60
  if (total < 60) return `${total}s`
  if (hours) return `${hours}h ${minutes}m`
  return seconds ? `${minutes}m ${seconds}s` : `${minutes}m`
}
