/** While the user does their part in the browser: what to do there, and the way out. */
import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, Loading, reveal } from '../../../ui/kit'
import { withoutScheme } from './addresses'
import { ExternalLink } from './text'
import styles from './waiting.module.css'

interface WaitingBoxProps {
  /** What is waited for. */
  label: string
  onCancel: () => void
  children: ReactNode
}

export function WaitingBox({ label, onCancel, children }: WaitingBoxProps) {
  return (
    <div ref={reveal} className={styles.box}>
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

/** One click selects the whole code. */
export const DeviceCode = ({ code }: { code: string }) => <code className={styles.code}>{code}</code>

interface GitHubCodeProps {
  url?: string
  /** Missing until GitHub has given one. */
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
