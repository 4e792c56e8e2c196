/** The changes from one version of a document to the next. */
import { type ComponentProps, useMemo, useState } from 'react'
import type { Loaded } from '../../ui/data'
import { counted } from '../../ui/format'
import { Button, cx, InlineAlert, Loading } from '../../ui/kit'
import styles from './diff-view.module.css'
import { type PatchLine, patchLines } from './patch'

interface DiffViewProps {
  state: Pick<Loaded<{ patch: string }>, 'data' | 'loading' | 'error'>
}

export function DiffView({ state: { data, loading, error } }: DiffViewProps) {
  const lines = useMemo(() => patchLines(data?.patch ?? ''), [data])
  if (loading) return <Loading>Loading the changes…</Loading>
  if (error && !data) return <InlineAlert tone="danger">{error}</InlineAlert>
  if (!lines.length) return <NoChanges />
  return <DiffLines lines={lines} />
}

export const NoChanges = () => <p className={styles.none}>No changes between these versions.</p>

interface DiffLinesProps extends ComponentProps<'pre'> {
  lines: readonly PatchLine[]
}

/** A hundred thousand lines at once, or one as long, would hold the window up for many seconds. */
const AT_ONCE = 2000
const LONGEST_LINE = 5000

export function DiffLines({ lines, className, ...rest }: DiffLinesProps) {
  const [most, setMost] = useState(AT_ONCE)
  const left = lines.length - most
  return (
    <pre className={cx(styles.lines, className)} {...rest}>
      {lines.slice(0, most).map(({ kind, text }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place
        <span key={index} className={styles[kind]}>
          {text.length > LONGEST_LINE ? `${text.slice(0, LONGEST_LINE)}…` : text || ' '}
        </span>
      ))}
      {left > 0 && (
        <Button variant="link" className={styles.more} onClick={() => setMost(most + AT_ONCE)}>
          Show more · {counted(left, 'line')} left
        </Button>
      )}
    </pre>
  )
}
