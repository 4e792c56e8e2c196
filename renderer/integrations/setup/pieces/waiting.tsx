/** Shown while the user has something to do in the browser: what that is, and a button to cancel. */
import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, keepInView, Loading } from '../../../ui/kit'
import { withoutScheme } from './addresses'
import { ExternalLink } from './text'
import styles from './waiting.module.css'

interface WaitingBoxProps {
  label: string
  onCancel: () => void
  children: ReactNode
}

export function WaitingBox({ label, onCancel, children }: WaitingBoxProps) {
  return (
    <div ref={keepInView} className={styles.box}>
      {children}
      <div className={styles.foot}>
        <Loading className={styles.label}>{label}</Loading>
        <Button variant="ghost" size="sm" icon={X} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  )
}

/** The code that the user enters in the browser. One click selects all of it. */
export const DeviceCode = ({ code }: { code: string }) => <code className={styles.code}>{code}</code>

interface GitHubCodeProps {
  url?: string
  /** Undefined until GitHub has given one. */
  code?: string | null
  onCancel: () => void
}

export const GitHubCode = ({ url = '', code, onCancel }: GitHubCodeProps) => (
  <WaitingBox label="Waiting for GitHub…" onCancel={onCancel}>
    {code ? (
      <>
        <p>
          Enter this code at <ExternalLink href={url}>{withoutScheme(url)}</ExternalLink> (opened in your
          browser) and approve <em>Plovin Arbenza</em>. Grant access to the organizations the pipeline should
          use.
        </p>
        <DeviceCode code={code} />
      </>
    ) : (
      <p>Requesting a code from GitHub…</p>
    )}
  </WaitingBox>
)
