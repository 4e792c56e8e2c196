/** The steps of a run, one line each: how each went, what it found, how long it took. */
import {
  CircleCheck,
  CircleDashed,
  CircleX,
  ExternalLink,
  LoaderCircle,
  type LucideIcon,
  TriangleAlert,
} from 'lucide-react'
import type { ReactNode } from 'react'
import type { RunCheck } from '../../../../main/session/records'
import type { Loaded } from '../../../ui/data'
import { CHECK_TONE, counted, formatDuration } from '../../../ui/format'
import { Button, cx } from '../../../ui/kit'
import { NotLoaded } from '../not-loaded'
import styles from './checks.module.css'

type CheckStatus = RunCheck['status']

export const CHECK_PHRASE: Record<CheckStatus, string> = {
  passed: 'Passed',
  needs_review: 'Needs review',
  running: 'Running',
  queued: 'Queued',
  failed: 'Failed',
}

const CHECK_ICON: Record<CheckStatus, LucideIcon> = {
  passed: CircleCheck,
  needs_review: TriangleAlert,
  running: LoaderCircle,
  queued: CircleDashed,
  failed: CircleX,
}

export function CheckIcon({ status }: { status: CheckStatus }) {
  const Drawing = CHECK_ICON[status]
  return (
    <span role="img" aria-label={CHECK_PHRASE[status]} data-tone={CHECK_TONE[status]} className={styles.icon}>
      <Drawing size={14} aria-hidden className={cx(status === 'running' && styles.spin)} />
    </span>
  )
}

export interface CheckLineProps {
  status: CheckStatus
  name: string
  summary: string | null
  durationMs: number | null
  action?: ReactNode
}

export function CheckLine({ status, name, summary, durationMs, action }: CheckLineProps) {
  const said = summary || CHECK_PHRASE[status]
  return (
    <li className={styles.line}>
      <CheckIcon status={status} />
      <span title={name} className={styles.name}>
        {name}
      </span>
      <span title={said} className={cx(styles.said, status === 'needs_review' && styles.warning)}>
        {said}
      </span>
      <span>{action}</span>
      <span className={styles.duration}>{formatDuration(durationMs)}</span>
    </li>
  )
}

export interface ChecksListProps {
  checks: Loaded<RunCheck[]>
  online: boolean
  onOpenFindings?: () => void
}

export function ChecksList({ checks, online, onOpenFindings }: ChecksListProps) {
  if (!checks.data)
    return (
      <NotLoaded {...checks} online={online}>
        Loading checks…
      </NotLoaded>
    )
  if (!checks.data.length) return <p className={styles.none}>No checks reported for this run yet.</p>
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
