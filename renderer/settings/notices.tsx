/** What a settings page says about the last thing that was done there. */
import { RefreshCw, TriangleAlert } from 'lucide-react'
import { Button, Icon, InlineAlert, Loading, reveal } from '../ui/kit'
import styles from './page.module.css'

interface NoticeProps {
  tone: 'danger' | 'success'
  /** None: nothing is said. */
  text: string | null
  onDismiss: () => void
}

export const Notice = ({ tone, text, onDismiss }: NoticeProps) =>
  text && (
    <InlineAlert ref={reveal} tone={tone} onDismiss={onDismiss}>
      {text}
    </InlineAlert>
  )

interface MissingProps {
  loading: boolean
  /** What is said while it is on its way, and when it didn't come. */
  words: { loading: string; failed: string }
  onRetry: () => void
}

/** In place of what a page shows, until it is there. */
export const Missing = ({ loading, words, onRetry }: MissingProps) => (
  <div className={styles.missing}>
    {loading ? (
      <Loading>{words.loading}</Loading>
    ) : (
      <>
        <Icon icon={TriangleAlert} />
        {words.failed}
        <Button size="sm" icon={RefreshCw} onClick={onRetry}>
          Try again
        </Button>
      </>
    )}
  </div>
)
