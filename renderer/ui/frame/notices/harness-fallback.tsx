/** Tells when a stage had to go on with another agent, because the one that it ran on has reached its limit. */
import { TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { HarnessFallback } from '../../../../main/team/records'
import { Button, Dialog } from '../../kit'
import styles from './notices.module.css'

export function HarnessFallbackNotice() {
  const [notice, setNotice] = useState<HarnessFallback | null>(null)
  useEffect(() => window.plovin?.notifications.onHarnessFallback(setNotice), [])
  if (!notice) return null

  const { product, resetsAt, via } = notice
  const close = () => setNotice(null)
  return (
    <Dialog
      size="sm"
      icon={TriangleAlert}
      iconTone="warning"
      title={`${product} limit reached`}
      subtitle={[
        `${product} hit its usage limit. This stage continues on ${successor(notice)}`,
        resetsAt && `We won’t try ${product} again until ${resetsAt}.`,
      ]
        .filter(Boolean)
        .join(' ')}
      onClose={close}
      footer={
        <Button variant="primary" onClick={close}>
          Got it
        </Button>
      }
    >
      <p className={styles.copy}>
        {via === 'same_agent'
          ? 'The connected agent’s own plan is unchanged. This run uses your Plovin credits and the Plovin Platform default model.'
          : 'The connected agent’s plan is unchanged. OpenCode uses the Plovin Platform default model.'}
      </p>
    </Dialog>
  )
}

function successor({ product, via, model, provider }: HarnessFallback) {
  if (via === 'same_agent') return `${product} with ${model ?? 'a Plovin model'} and your Plovin credits.`
  return provider === 'ollama' ? 'OpenCode with your Ollama models.' : 'OpenCode with your Plovin credits.'
}
