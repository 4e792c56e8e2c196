/** The steps of a run, one line each: how each went, what it found, how long it took. */
import { ExternalLink } from 'lucide-react'
import type { ReactNode } from 'react'
import type { RunCheck } from '../../../../main/session/records'
import type { Loaded } from '../../../ui/data'
import { counted, formatDuration } from '../../../ui/format'
import { Button, cx, SIGNS, Sign } from '../../../ui/kit'
import { NotLoaded } from '../not-loaded'
import styles from './checks.module.css'

interface CheckLineProps {
  status: RunCheck['status']
  name: string
  summary: string | null
  /**
   * Handed to formatDuration as it is, null included.
   */
  durationMs: number | null
  action?: ReactNode
}

export function CheckLine({ status, name, summary, durationMs, action }: CheckLineProps) {
  // An empty summary falls back to the label of the status, just as null does, so the line says
  // something either way. The same text is the tooltip, for when the line is too narrow for it.
  const result = summary || SIGNS[status].label
  return (
    <li className={styles.line}>
      <Sign state={status} />
      <span title={name} className={styles.name}>
        {name}
      </span>
      <span title={result} className={cx(styles.said, status === 'needs_review' && styles.warning)}>
        {result}
      </span>
      <span>{action}</span>
      <span className={styles.duration}>{formatDuration(durationMs)}</span>
    </li>
  )
}

interface ChecksListProps {
  checks: Loaded<RunCheck[]>
  /**
   * Without it the button for findings still appears, with their count in its title, but is
   * disabled.
   */
  onOpenFindings?: () => void
}

export function ChecksList({ checks, onOpenFindings }: ChecksListProps) {
  // No data and no checks are different cases: the first is left to NotLoaded, the second gets a
  // plain sentence below.
  if (!checks.data) return <NotLoaded {...checks}>Loading checks…</NotLoaded>
  if (!checks.data.length) return <p className={styles.none}>No checks reported for this run yet.</p>
  // id and findingCount are taken out first because CheckLine has no props for them; the rest is
  // passed on as it is. The comparison with 0 gives false for a check without findings, so no
  // stray zero is rendered in place of the button.
  return (
    <ul>
      {checks.data.map(({ id, findingCount, ...check }) => (
        <CheckLine
          key={id}
          {...check}
          action={
            findingCount > 0 && (
              <Button
                variant="ghost"
                size="sm"
                icon={ExternalLink}
                title={`${counted(findingCount, 'finding')} — open them in the stage’s screen`}
                disabled={!onOpenFindings}
                onClick={onOpenFindings}
              >
                Open findings
              </Button>
            )
          }
        />
      ))}
    </ul>
  )
}
