/** The row above the first step: what was checked before deploying, and a form for variables that only the user can set. */
import { CircleAlert, CircleCheck, CircleX, Wrench } from 'lucide-react'
import { useState } from 'react'
import type { PreflightItem, PreflightResult } from '../../../../main/stages/test-deploy/records'
import { counted } from '../../../ui/format'
import { Icon, ListRow, Sign, type SignState } from '../../../ui/kit'
import { Ago } from '../../common'
import type { LoadedStage08 } from '../use-stage08'
import { NeedsForm } from './needs-form'
import styles from './preflight.module.css'

/** How a check is shown, by its status. */
const CHECK_ICON: Record<PreflightItem['status'], { icon: typeof Wrench; tone: string; word: string }> = {
  ok: { icon: CircleCheck, tone: 'success', word: 'OK' },
  fixed: { icon: Wrench, tone: 'accent', word: 'Fixed' },
  warn: { icon: CircleAlert, tone: 'warning', word: 'To look at' },
  fail: { icon: CircleX, tone: 'danger', word: 'Failed' },
}

/** The checks that need a look. Only those that have failed keep the deployment from starting. */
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

function signOf(problems: readonly PreflightItem[]): SignState {
  if (problems.some(({ status }) => status === 'fail')) return 'failed'
  return problems.length > 0 ? 'blocked' : 'passed'
}

export function PreflightRow({ handle }: { handle: LoadedStage08 }) {
  const { preflight } = handle.state
  // Opens by itself only when the screen does: later, it would push away the steps that somebody reads.
  const [isOpen, setOpen] = useState(() => problemsOf(preflight).length > 0)
  if (!preflight) return null
  const problems = problemsOf(preflight)
  return (
    <ListRow
      sign={<Sign state={signOf(problems)} />}
      name="Before step 1"
      detail={summaryOf(preflight)}
      detailTone={problems.length ? 'warning' : undefined}
      time={<Ago at={preflight.at} />}
      expanded={isOpen}
      onClick={() => setOpen(!isOpen)}
    >
      {isOpen && (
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
