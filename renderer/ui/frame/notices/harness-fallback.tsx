/** Tells that a stage goes on with another agent, because the one that it ran on has reached its limit. */
import { TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { HarnessFallback } from '../../../../common/agent-lines'
import { harnessFallbackCopy } from '../../../../main/core/bridge/notifications'
import { Button, Dialog } from '../../kit'
import styles from './notices.module.css'

export function HarnessFallbackNotice() {
  const [notice, setNotice] = useState<HarnessFallback | null>(null)
  useEffect(() => window.plovin?.notifications.onHarnessFallback(setNotice), [])
  if (!notice) return null

  const { title, body } = harnessFallbackCopy(notice)
  const close = () => setNotice(null)
  return (
    <Dialog
      size="sm"
      icon={TriangleAlert}
      iconTone="warning"
      title={title}
      subtitle={body}
      onClose={close}
      footer={
        <Button variant="primary" onClick={close}>
          Got it
        </Button>
      }
    >
      <p className={styles.copy}>
        {notice.via === 'same_agent'
          ? 'The connected agent’s own plan is unchanged. This run uses your Plovin credits and the Plovin Platform default model.'
          : 'The connected agent’s plan is unchanged. OpenCode uses the Plovin Platform default model.'}
      </p>
    </Dialog>
  )
}
