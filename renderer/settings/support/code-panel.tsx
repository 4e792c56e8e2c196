/** Shows the code that the user reads out to support, until somebody has connected with it. */
import { Check, Copy } from 'lucide-react'
import { useCopied } from '../../ui/data'
import { Button, SkeletonBar, StatusDot } from '../../ui/kit'
import styles from './support.module.css'

interface CodePanelProps {
  /** Null until there is one. */
  code: string | null
  /** When the session ends, in words. Null while that isn't known. */
  ends: string | null
  reconnecting: boolean
}

export function CodePanel({ code, ends, reconnecting }: CodePanelProps) {
  const { copied, copy } = useCopied()
  return (
    <>
      <h3 className={styles.label}>Read this code to Plovin support</h3>
      {code ? (
        <div className={styles.codeLine}>
          <code className={styles.code}>{code}</code>
          <Button
            size="sm"
            icon={copied ? Check : Copy}
            aria-label={copied ? undefined : 'Copy code'}
            onClick={() => copy(code)}
          >
            {copied ? 'Copied' : 'Copy'}
          </Button>
        </div>
      ) : (
        <SkeletonBar className={styles.loadingCode} />
      )}
      <div className={styles.state}>
        {reconnecting ? (
          <StatusDot tone="warning" pulse>
            Connection dropped. Reconnecting… The code still works.
          </StatusDot>
        ) : (
          <StatusDot tone="accent" pulse>
            Waiting for Plovin support to connect
          </StatusDot>
        )}
        {ends && <span className={styles.ends}>{ends}</span>}
      </div>
    </>
  )
}
