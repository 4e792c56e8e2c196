/** A scenario in the list: its result, and when it is open, why it has failed. Failures that don't matter are ignored from here. */
import { EyeOff, Image, Maximize2, Undo2 } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { seconds } from '../../../ui/format'
import { Button, ListRow, type ListRowProps, Pill, Sign } from '../../../ui/kit'
import { useStageAccess } from '../../../ui/session'
import type { LoadedStage09 } from '../use-stage09'
import { hasPicture, isOpenFailure, type ScenarioView, SIGN_OF_STATUS } from '../words'
import styles from './results.module.css'
import { Shot } from './shots'

export interface ScenarioRowProps {
  handle: LoadedStage09
  scenario: ScenarioView
  open: boolean
  /** Opens or closes the row. */
  onTurn: () => void
  /** Opens the scenario's screenshot. */
  onView: (scenario: ScenarioView) => void
  /** Opens the dialog that asks why the failure can be ignored. */
  onIgnore: (scenario: ScenarioView) => void
}

export function ScenarioRow({ handle, scenario, open, onTurn, onView, onIgnore }: ScenarioRowProps) {
  const { status, error, ignored, durationMs } = scenario
  const canOpen = error !== null
  const isOpen = open && canOpen
  return (
    <ListRow
      sign={
        ignored ? (
          <Sign state="skipped" label="failed, ignored" />
        ) : (
          <Sign state={SIGN_OF_STATUS[status]} label={status} />
        )
      }
      name={<NameAndNote scenario={scenario} isOpen={isOpen} />}
      wrapsName
      className={ignored ? styles.ignored : undefined}
      actions={
        <RowActions handle={handle} scenario={scenario} isOpen={isOpen} onView={onView} onIgnore={onIgnore} />
      }
      time={<span className={styles.time}>{durationMs ? seconds(durationMs) : null}</span>}
      tone={toneOf(scenario)}
      muted={status === 'queued'}
      expanded={canOpen ? isOpen : undefined}
      onClick={canOpen ? onTurn : undefined}
    >
      {isOpen && (
        <Failure handle={handle} scenario={scenario} onView={() => onView(scenario)}>
          <IgnoreButton handle={handle} scenario={scenario} onIgnore={onIgnore} />
        </Failure>
      )}
    </ListRow>
  )
}

function toneOf(scenario: ScenarioView): ListRowProps['tone'] {
  if (isOpenFailure(scenario)) return 'danger'
  return scenario.status === 'running' ? 'accent' : undefined
}

interface NameAndNoteProps {
  scenario: ScenarioView
  isOpen: boolean
}

/** The scenario's name, and after it why its failure is ignored, or the error while the row is closed. */
function NameAndNote({ scenario, isOpen }: NameAndNoteProps) {
  const { name, error, ignored } = scenario
  const hasFailed = isOpenFailure(scenario)
  const errorWhileClosed = hasFailed && !isOpen ? error : null
  const note = ignored ? `Ignored: ${ignored.note}` : errorWhileClosed
  return (
    <>
      {name}
      {note && (
        <span title={note} className={hasFailed ? styles.reason : styles.note}>
          {note}
        </span>
      )}
    </>
  )
}

// ── Buttons ──────────────────────────────────────────────────────────────────────────────────────────────────────

/** Whether the user may ignore the scenario, or take that back: only what has failed, and not during a run or after the approval. */
function useCanIgnore(handle: LoadedStage09, { status }: ScenarioView): boolean {
  const { canRun } = useStageAccess()
  const { phase } = handle.state
  return canRun && status === 'failed' && phase !== 'running' && phase !== 'approved'
}

const isDisabled = (handle: LoadedStage09) => handle.isUnavailable || handle.state.autoFix.active !== null

/**
 * “Ignore” and “Undo” vanish once they have done their work. The focus goes to the row first, so that it isn't lost for whoever uses the
 * keyboard.
 */
const focusRow = ({ currentTarget }: MouseEvent) =>
  currentTarget.closest('li')?.querySelector('button')?.focus({ preventScroll: true })

type RowActionsProps = Pick<ScenarioRowProps, 'handle' | 'scenario' | 'onView' | 'onIgnore'> & {
  isOpen: boolean
}

/** The buttons at the end of the row. Those for the screenshot and for ignoring move into the row's content when it is open. */
function RowActions({ handle, scenario, isOpen, onView, onIgnore }: RowActionsProps) {
  const { key, ignored, passedOnRetry } = scenario
  const canIgnore = useCanIgnore(handle, scenario)
  return (
    <span className={styles.actions}>
      {canIgnore && ignored && (
        <Button
          size="sm"
          variant="ghost"
          icon={Undo2}
          disabled={isDisabled(handle)}
          onClick={event => {
            focusRow(event)
            void handle.stopIgnoring({ kind: 'scenario', id: key })
          }}
        >
          Undo
        </Button>
      )}
      {!isOpen && (
        <IgnoreButton handle={handle} scenario={scenario} className={styles.onReach} onIgnore={onIgnore} />
      )}
      {passedOnRetry && (
        <Pill size="sm" tone="warning" mono>
          passed on retry 2
        </Pill>
      )}
      {hasPicture(scenario) && !isOpen && (
        <Button
          size="sm"
          variant="ghost"
          icon={Image}
          aria-label={`Screenshot of ${key}`}
          onClick={() => onView(scenario)}
        />
      )}
    </span>
  )
}

type IgnoreButtonProps = Pick<ScenarioRowProps, 'handle' | 'scenario' | 'onIgnore'> & { className?: string }

/** Nothing, where the scenario can't be ignored or is already. */
function IgnoreButton({ handle, scenario, className, onIgnore }: IgnoreButtonProps) {
  const canIgnore = useCanIgnore(handle, scenario)
  if (!canIgnore || scenario.ignored) return null
  return (
    <Button
      size="sm"
      variant="ghost"
      icon={EyeOff}
      disabled={isDisabled(handle)}
      className={className}
      onClick={event => {
        focusRow(event)
        onIgnore(scenario)
      }}
    >
      Ignore
    </Button>
  )
}

// ── When it is open ──────────────────────────────────────────────────────────────────────────────────────────────

interface FailureProps {
  handle: LoadedStage09
  scenario: ScenarioView
  /** Opens the screenshot. */
  onView: () => void
  /** Buttons after the one that opens the screenshot. */
  children: ReactNode
}

/** The screenshot, and beside it the error. */
function Failure({ handle, scenario, onView, children }: FailureProps) {
  const { key, error, screenshot } = scenario
  const isPictureShown = hasPicture(scenario)
  return (
    <div className={styles.failure}>
      {isPictureShown && (
        <button type="button" aria-label={`Screenshot of ${key}`} className={styles.picture} onClick={onView}>
          <Shot handle={handle} scenario={key} />
        </button>
      )}
      <div className={styles.words}>
        <p className={isOpenFailure(scenario) ? styles.error : styles.past}>{error}</p>
        <p className={styles.path}>{screenshot?.split('/').slice(-2).join('/') ?? key}</p>
        <div className={styles.buttons}>
          {isPictureShown && (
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
