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

/** More lines are only drawn when the user asks for them: a hundred thousand would stop the window for many seconds. */
const LINES_AT_ONCE = 2000
/** In characters. Longer lines are cut, for the same reason. */
const LONGEST_LINE = 5000

export function DiffLines({ lines, className, ...preProps }: DiffLinesProps) {
  const [lineLimit, setLineLimit] = useState(LINES_AT_ONCE)
  const hiddenCount = lines.length - lineLimit
  return (
    <pre className={cx(styles.lines, className)} {...preProps}>
      {lines.slice(0, lineLimit).map(({ kind, text }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place
        <span key={index} className={styles[kind]}>
          {text.length > LONGEST_LINE ? `${text.slice(0, LONGEST_LINE)}…` : text || ' '}
        </span>
      ))}
      {hiddenCount > 0 && (
        <Button
          variant="link"
          className={styles.more}
          onClick={() => setLineLimit(lineLimit + LINES_AT_ONCE)}
        >
          Show more · {counted(hiddenCount, 'line')} left
        </Button>
      )}
    </pre>
  )
}
