/** What was looked at before the first step, as a line over the steps, and the variables that only the user can set. */
import { CircleAlert, CircleCheck, CircleX, Wrench } from 'lucide-react'
import { useState } from 'react'
import type { PreflightItem, PreflightResult } from '../../../../main/stages/test-deploy/records'
import { counted } from '../../../ui/format'
import { Icon, ListRow, Sign } from '../../../ui/kit'
import { Ago } from '../../common'
import type { LoadedStage08 } from '../use-stage08'
import { NeedsForm } from './needs-form'
import styles from './preflight.module.css'

const CHECK_ICON: Record<PreflightItem['status'], { icon: typeof Wrench; tone: string; word: string }> = {
  ok: { icon: CircleCheck, tone: 'success', word: 'OK' },
  fixed: { icon: Wrench, tone: 'accent', word: 'Fixed' },
  warn: { icon: CircleAlert, tone: 'warning', word: 'To look at' },
  fail: { icon: CircleX, tone: 'danger', word: 'Failed' },
}

const problemsOf = (preflight: PreflightResult | null) =>
  preflight?.checks.filter(({ status }) => status === 'warn' || status === 'fail') ?? []

/** “7 checks · 1 fixed by Plovin · all clear” */
export function summaryOf(preflight: PreflightResult): string {
  const fixed = preflight.checks.filter(({ status }) => status === 'fixed').length
  const problems = problemsOf(preflight).length
  return [
    counted(preflight.checks.length, 'check'),
    fixed && `${fixed} fixed by Plovin`,
    problems ? `${problems} to look at` : 'all clear',
  ]
    .filter(Boolean)
    .join(' · ')
}

export function PreflightRow({ handle }: { handle: LoadedStage08 }) {
  const { preflight } = handle.state
  // Decided once: what comes while somebody reads mustn’t push the steps away.
  const [open, setOpen] = useState(() => problemsOf(preflight).length > 0)
  if (!preflight) return null
  const problems = problemsOf(preflight)
  const failed = problems.some(({ status }) => status === 'fail')
  return (
    <ListRow
      sign={<Sign state={failed ? 'failed' : problems.length ? 'blocked' : 'passed'} />}
      name="Before step 1"
      detail={summaryOf(preflight)}
      detailTone={problems.length ? 'warning' : undefined}
      time={<Ago at={preflight.at} />}
      expanded={open}
      onClick={() => setOpen(!open)}
    >
      {open && (
        <>
          <ul aria-label="Checks before step 1" className={styles.checks}>
            {preflight.checks.map(({ key, label, status, detail }) => {
              const { icon, tone, word } = CHECK_ICON[status]
              return (
                <li key={key}>
                  <span role="img" aria-label={word} title={word} data-tone={tone} className={styles.sign}>
                    <Icon icon={icon} />
                  </span>
                  <span className={styles.label}>{label}</span>
                  <span className={styles.detail}>{detail}</span>
                </li>
              )
            })}
          </ul>
          <NeedsForm handle={handle} needs={preflight.needs} />
        </>
      )}
    </ListRow>
  )
}
