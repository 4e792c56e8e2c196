/** One scenario: how it has ended, and opened, why. A failure that doesn’t matter is ignored from here. */
import { EyeOff, Image, Maximize2, Undo2 } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { formatSeconds } from '../../../ui/format'
import { Button, ListRow, Pill, Sign } from '../../../ui/kit'
import { useStageAccess } from '../../../ui/session'
import type { LoadedStage09 } from '../use-stage09'
import { hasPicture, isOpenFailure, type ScenarioView, SIGN_OF_STATUS } from '../words'
import styles from './results.module.css'
import { Shot } from './shots'

/** The button goes with what it does. Whoever came to it by the keyboard stays at its line. */
const stayInLine = ({ currentTarget }: MouseEvent) =>
  currentTarget.closest('li')?.querySelector('button')?.focus({ preventScroll: true })

export interface ScenarioRowProps {
  handle: LoadedStage09
  scenario: ScenarioView
  open: boolean
  /** Opens or closes it. */
  onTurn: () => void
  onView: (scenario: ScenarioView) => void
  onIgnore: (scenario: ScenarioView) => void
}

export function ScenarioRow({ handle, scenario, open, onTurn, onView, onIgnore }: ScenarioRowProps) {
  const { canRun } = useStageAccess()
  const { key, name, status, error, ignored, passedOnRetry, durationMs } = scenario
  const { phase, autoFix } = handle.state
  const canIgnore = canRun && status === 'failed' && phase !== 'running' && phase !== 'approved'
  const held = handle.isUnavailable || autoFix.active !== null
  const failed = isOpenFailure(scenario)
  const opened = open && error !== null
  const note = ignored ? `Ignored: ${ignored.note}` : failed && !opened ? error : null
  const ignore = canIgnore && !ignored && (
    <Button
      size="sm"
      variant="ghost"
      icon={EyeOff}
      disabled={held}
      className={opened ? undefined : styles.onReach}
      onClick={event => {
        stayInLine(event)
        onIgnore(scenario)
      }}
    >
      Ignore
    </Button>
  )
  return (
    <ListRow
      sign={
        ignored ? (
          <Sign state="skipped" label="failed, ignored" />
        ) : (
          <Sign state={SIGN_OF_STATUS[status]} label={status} />
        )
      }
      name={
        <>
          {name}
          {note && (
            <span title={note} className={failed ? styles.reason : styles.note}>
              {note}
            </span>
          )}
        </>
      }
      wrapsName
      className={ignored ? styles.ignored : undefined}
      actions={
        <span className={styles.actions}>
          {canIgnore && ignored && (
            <Button
              size="sm"
              variant="ghost"
              icon={Undo2}
              disabled={held}
              onClick={event => {
                stayInLine(event)
                void handle.stopIgnoring({ kind: 'scenario', id: key })
              }}
            >
              Undo
            </Button>
          )}
          {!opened && ignore}
          {passedOnRetry && (
            <Pill size="sm" tone="warning" mono>
              passed on retry 2
            </Pill>
          )}
          {hasPicture(scenario) && !opened && (
            <Button
              size="sm"
              variant="ghost"
              icon={Image}
              aria-label={`Screenshot of ${key}`}
              onClick={() => onView(scenario)}
            />
          )}
        </span>
      }
      time={<span className={styles.time}>{durationMs ? formatSeconds(durationMs) : null}</span>}
      tone={failed ? 'danger' : status === 'running' ? 'accent' : undefined}
      muted={status === 'queued'}
      expanded={error === null ? undefined : opened}
      onClick={error === null ? undefined : onTurn}
    >
      {opened && (
        <Failure handle={handle} scenario={scenario} onView={() => onView(scenario)}>
          {ignore}
        </Failure>
      )}
    </ListRow>
  )
}

interface FailureProps {
  handle: LoadedStage09
  scenario: ScenarioView
  onView: () => void
  /** More buttons. */
  children: ReactNode
}

/** What the browser saw, and beside it what was missed there. */
function Failure({ handle, scenario, onView, children }: FailureProps) {
  const { key, error, screenshot } = scenario
  const seen = hasPicture(scenario)
  return (
    <div className={styles.failure}>
      {seen && (
        <button type="button" aria-label={`Screenshot of ${key}`} className={styles.picture} onClick={onView}>
          <Shot handle={handle} scenario={key} />
        </button>
      )}
      <div className={styles.words}>
        <p className={isOpenFailure(scenario) ? styles.error : styles.past}>{error}</p>
        <p className={styles.path}>{screenshot?.split('/').slice(-2).join('/') ?? key}</p>
        <div className={styles.buttons}>
          {seen && (
            <Button size="sm" icon={Maximize2} onClick={onView}>
              Open the screenshot
            </Button>
          )}
          {children}
        </div>
      </div>
    </div>
  )
}
