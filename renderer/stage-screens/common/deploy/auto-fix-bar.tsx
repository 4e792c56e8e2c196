/** The switch for fixing failures without being asked, as the foot of a stage’s steps, and what came of it. */
import { ChevronDown, ChevronRight, Square } from 'lucide-react'
import { useState } from 'react'
import type { AutoFixNote, AutoFixView } from '../../../../main/stages/test-deploy/records'
import { Button, Foot, Loading, Switch } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { Ago, Elapsed } from '../work/time'
import styles from './auto-fix-bar.module.css'

const OUTCOME: Record<AutoFixNote['outcome'], { label: string; tone: string }> = {
  applied: { label: 'fixed', tone: 'success' },
  asked: { label: 'needs you', tone: 'warning' },
  gave_up: { label: 'stopped', tone: 'neutral' },
  failed: { label: 'didn’t work', tone: 'danger' },
  returned: { label: 'went back', tone: 'accent' },
}

export interface AutoFixBarProps {
  autoFix: AutoFixView
  /** The newest attempt of the stage has failed, and the last note tells of it. */
  failed: boolean
  held: boolean
  onSwitch: (enabled: boolean) => void
  onStop: () => void
}

export function AutoFixBar({ autoFix, failed, held, onSwitch, onStop }: AutoFixBarProps) {
  const { enabled, attempts, max, active, trail } = autoFix
  const [open, setOpen] = useState(false)
  const note = noteOf(autoFix, failed)
  return (
    <Foot
      aria-label="Fix automatically"
      className={active ? styles.active : undefined}
      lead={
        <StageActionsGuard allow="canDeploy">
          <Switch label="Fix automatically" checked={enabled} disabled={held} onChange={onSwitch} />
        </StageActionsGuard>
      }
      title={
        active ? (
          <Loading>
            Fixing it · attempt {attempts} of {max}
          </Loading>
        ) : (
          `Fix automatically is ${enabled ? 'on' : 'off'}`
        )
      }
      note={
        <span title={note} className={styles.note}>
          {note}
        </span>
      }
      actions={
        <>
          {active && (
            <>
              <span className={styles.time}>
                <Elapsed since={active.since} />
              </span>
              <StageActionsGuard allow="canDeploy">
                <Button size="sm" icon={Square} disabled={active.activity === 'Stopping…'} onClick={onStop}>
                  Stop
                </Button>
              </StageActionsGuard>
            </>
          )}
          {trail.length > 0 && (
            <Button
              size="sm"
              variant="ghost"
              icon={open ? ChevronDown : ChevronRight}
              aria-expanded={open}
              onClick={() => setOpen(!open)}
            >
              History
            </Button>
          )}
        </>
      }
    >
      {open && trail.length > 0 && <History trail={trail} />}
    </Foot>
  )
}

export function noteOf({ enabled, active, trail }: AutoFixView, failed: boolean): string {
  if (active) return active.activity || 'Working…'
  const last = trail.at(-1)
  if (last && failed) return last.detail ? `${last.title} — ${last.detail}` : last.title
  return enabled
    ? 'A failure gets its known fix — or the agent’s — and a retry, up to 3 times.'
    : 'Failures wait for you (Agent fix this, the Agent block).'
}

const History = ({ trail }: Pick<AutoFixView, 'trail'>) => (
  <ol aria-label="What was fixed automatically" className={styles.history}>
    {trail.toReversed().map(({ at, outcome, title, detail, source }, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: two may come at the same moment
      <li key={`${at}:${index}`}>
        <span className={styles.time}>
          <Ago at={at} />
        </span>
        <span data-tone={OUTCOME[outcome].tone} className={styles.outcome}>
          {OUTCOME[outcome].label}
        </span>
        <span className={styles.what}>
          {title}
          {detail && <span className={styles.detail}>{detail}</span>}
        </span>
        <code className={styles.source}>{source}</code>
      </li>
    ))}
  </ol>
)
