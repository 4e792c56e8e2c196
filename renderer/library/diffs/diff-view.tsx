/** The changes from one version of a document to the next. */
import { type ComponentProps, useMemo } from 'react'
import type { Loaded } from '../../ui/data'
import { cx, InlineAlert, Loading } from '../../ui/kit'
import styles from './diff-view.module.css'
import { type PatchLine, patchLines } from './patch'

export interface DiffViewProps {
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

export interface DiffLinesProps extends ComponentProps<'pre'> {
  lines: readonly PatchLine[]
}

export const DiffLines = ({ lines, className, ...rest }: DiffLinesProps) => (
  <pre className={cx(styles.lines, className)} {...rest}>
    {lines.map(({ kind, text }, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place
      <span key={index} className={styles[kind]}>
        {text || ' '}
      </span>
    ))}
  </pre>
)
