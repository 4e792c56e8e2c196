/** Says over every screen that nobody could tell whether the workspace is still open to the user. */
import { RefreshCw, TriangleAlert } from 'lucide-react'
import { useConnectivity } from '../../data'
import { Banner, Button, dragRegion, noDragRegion } from '../../kit'
import { useWorkspace } from '../../session'

export function AccessBanner() {
  const { error, checking, refresh } = useWorkspace()
  const { online } = useConnectivity()
  // Without a connection there is a banner that says so, and the check is made again when it is back.
  if (!error || !online) return null
  return (
    <Banner
      tone="warning"
      icon={TriangleAlert}
      title="We couldn’t check your access to this workspace."
      description={error.message}
      action={
        <Button size="sm" icon={RefreshCw} loading={checking} onClick={refresh} className={noDragRegion}>
          {checking ? 'Checking…' : 'Try again'}
        </Button>
      }
      className={dragRegion}
    />
  )
}
