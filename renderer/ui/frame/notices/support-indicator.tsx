/** Says over every screen that support may look on, for as long as that is so. */
import { ArrowRight, Headset, LifeBuoy, Power, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import {
  endsInLabel,
  indicatorCopy,
  phaseAnnouncement,
  remoteSupport,
  SUPPORT_ROUTE,
  useNow,
  useRemoteSupport,
} from '../../data'
import { Banner, Button, cx, dragRegion, noDragRegion } from '../../kit'
import styles from './notices.module.css'

const ICON = { waiting: LifeBuoy, attached: Headset, reconnecting: RefreshCw }

export function RemoteSupportIndicator() {
  const { status } = useRemoteSupport()
  const copy = indicatorCopy(status)
  const now = useNow({ isRunning: copy !== null && status.expiresAt !== null })
  return (
    <>
      <p aria-live="polite" aria-atomic="true" className={styles.unseen}>
        {phaseAnnouncement(status)}
      </p>
      {copy && (
        <Banner
          {...copy}
          role="region"
          aria-label="Remote support"
          data-phase={status.phase}
          icon={ICON[status.phase as keyof typeof ICON]}
          meta={endsInLabel(status.expiresAt, now)}
          action={<SessionActions />}
          className={dragRegion}
        />
      )}
    </>
  )
}

/** Not on the support screen: that has controls of its own. */
function SessionActions() {
  const { phase, staff } = useRemoteSupport().status
  const { pathname } = useLocation()
  const navigate = useNavigate()
  const [ending, setEnding] = useState(false)
  if (pathname.startsWith(SUPPORT_ROUTE)) return null

  async function end() {
    setEnding(true)
    await remoteSupport.stop()
    setEnding(false)
  }
  return (
    <div className={cx(styles.actions, noDragRegion)}>
      <Button variant="ghost" size="sm" iconRight={ArrowRight} onClick={() => navigate(SUPPORT_ROUTE)}>
        View session
      </Button>
      {(phase === 'attached' || (phase === 'reconnecting' && staff)) && (
        <Button variant="danger" size="sm" icon={Power} loading={ending} onClick={end}>
          End session
        </Button>
      )}
    </div>
  )
}
