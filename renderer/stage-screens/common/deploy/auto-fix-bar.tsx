/** The foot of a stage that can have its failures fixed by an agent: the switch for that, and what the agent has tried. */
import { ChevronDown, ChevronRight, Square } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { AutoFixNote, AutoFixView } from '../../../../main/stages/test-deploy/records'
import type { ValidationFixNote } from '../../../../main/stages/validation/records'
import { Button, cx, Foot, Loading, Switch } from '../../../ui/kit'
import { StageActionsGuard, type StageActionsGuardProps } from '../../../ui/session'
import { Ago, Elapsed } from '../work/time'
import styles from './auto-fix-bar.module.css'

type Note = AutoFixNote | ValidationFixNote

const OUTCOME: Record<Note['outcome'], { label: string; tone: string }> = {
  applied: { label: 'fixed', tone: 'success' },
  asked: { label: 'needs you', tone: 'warning' },
  gave_up: { label: 'stopped', tone: 'neutral' },
  failed: { label: 'didn’t work', tone: 'danger' },
  returned: { label: 'went back', tone: 'accent' },
  answered: { label: 'answered', tone: 'accent' },
}

/**
 * A change that was made counts as "tried", since only the next attempt shows whether it has helped. When it has, that is a note of
 * its own, without details, and says "fixed".
 */
const outcomeOf = ({ outcome, source, detail }: Note) =>
  outcome === 'applied' && (source !== 'plovin' || detail)
    ? { label: 'tried', tone: 'neutral' }
    : OUTCOME[outcome]

type AutoFix = Omit<AutoFixView, 'trail'> & { trail: readonly Note[] }

interface AutoFixBarProps {
  autoFix: AutoFix
  /** The newest attempt of the stage has failed, and the last note tells of it. */
  failed: boolean
  disabled: boolean
  /** What happens after a failure while the switch is on, and while it is off. */
  words: { on: string; off: string }
  /** The right that a member needs to switch and to stop it. */
  allow: StageActionsGuardProps['allow']
  /** What the agent asks before it can go on. */
  question?: { title: string; text: string } | null
  onSwitch: (enabled: boolean) => void
  onStop: () => void
  /** More buttons, after those of the bar. */
  children?: ReactNode
}

export function AutoFixBar(props: AutoFixBarProps) {
  const { autoFix, failed, disabled, words, allow, question = null, onSwitch, onStop, children } = props
  const { enabled, attempts, max, active, trail } = autoFix
  const [isHistoryOpen, setHistoryOpen] = useState(false)
  const isAsking = question !== null && !active
  const note = isAsking ? question.text : noteOf(autoFix, failed, words)

  return (
    <Foot
      aria-label="Fix automatically"
      className={cx(active && styles.active, isAsking && styles.asks)}
      lead={
        <StageActionsGuard allow={allow}>
          <Switch label="Fix automatically" checked={enabled} disabled={disabled} onChange={onSwitch} />
        </StageActionsGuard>
      }
      title={
        active ? (
          <Loading>
            Fixing it · attempt {attempts} of {max}
          </Loading>
        ) : (
          (question?.title ?? `Fix automatically is ${enabled ? 'on' : 'off'}`)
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
              <StageActionsGuard allow={allow}>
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
              icon={isHistoryOpen ? ChevronDown : ChevronRight}
              aria-expanded={isHistoryOpen}
              onClick={() => setHistoryOpen(!isHistoryOpen)}
            >
              History
            </Button>
          )}
          {children}
        </>
      }
    >
      {isHistoryOpen && trail.length > 0 && <History trail={trail} />}
    </Foot>
  )
}

/** The line under the title: what the agent does, else what its last try came to, else what the switch means. */
export function noteOf(
  { enabled, active, trail }: AutoFix,
  failed: boolean,
  words: AutoFixBarProps['words'],
): string {
  if (active) return active.activity || 'Working…'
  const last = trail.at(-1)
  if (last && failed) return last.detail ? `${last.title} — ${last.detail}` : last.title
  return enabled ? words.on : words.off
}

const History = ({ trail }: Pick<AutoFix, 'trail'>) => (
  <ol aria-label="What was fixed automatically" className={styles.history}>
    {trail.toReversed().map((note, index) => {
      const { at, title, detail, source } = note
      const { label, tone } = outcomeOf(note)
      return (
        // biome-ignore lint/suspicious/noArrayIndexKey: two may come at the same moment
        <li key={`${at}:${index}`}>
          <span className={styles.time}>
            <Ago at={at} />
          </span>
          <span data-tone={tone} className={styles.outcome}>
            {label}
          </span>
          <span className={styles.what}>
            {title}
            {detail && <span className={styles.detail}>{detail}</span>}
          </span>
          <code className={styles.source}>{source}</code>
        </li>
      )
    })}
  </ol>
)
