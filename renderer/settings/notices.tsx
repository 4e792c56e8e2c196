/** What settings pages show after an operation, and while their data is missing. */
import { RefreshCw, TriangleAlert } from 'lucide-react'
import { Button, Icon, InlineAlert, keepInView, Loading } from '../ui/kit'
import styles from './page.module.css'

interface NoticeProps {
  tone: 'danger' | 'success'
  /** Null: there is no notice. */
  text: string | null
  onDismiss: () => void
}

export const Notice = ({ tone, text, onDismiss }: NoticeProps) =>
  text && (
    <InlineAlert ref={keepInView} tone={tone} onDismiss={onDismiss}>
      {text}
    </InlineAlert>
  )

interface MissingProps {
  loading: boolean
  words: { loading: string; failed: string }
  onRetry: () => void
}

/** Stands in the place of data that is still loading, or that couldn't be loaded. */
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
