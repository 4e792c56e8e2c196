/** The right pane: the findings, log, output and configuration of the selected check, each in a tab. */
import { RefreshCw, Wrench } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { CheckView } from '../../../../main/stages/checks/records'
import { Tabs } from '../../../ui/kit'
import { StageActionsGuard, useStageAccess } from '../../../ui/session'
import { OnlineButton, Pane, PaneBody, useStageAgent } from '../../common'
import type { LoadedStage07 } from '../use-stage07'
import { hasRunEnded, runEndedText } from '../words'
import { Config } from './config'
import styles from './detail.module.css'
import { Findings } from './findings'
import { CheckLog } from './live-log'
import { Output } from './output'
import { type Choice, selectionOf } from './selection'
import { TABS, type Tab } from './tabs'

interface DetailPanelProps {
  handle: LoadedStage07
  check: CheckView
  initialTab: Tab
  /** The user has begun to do something with this check, so the screen must not turn to another by itself. */
  onStay: () => void
  onDismiss: (findings: string[]) => void
}

const NOTHING_PICKED: ReadonlySet<string> = new Set()

export function DetailPanel({ handle, check, initialTab, onStay, onDismiss }: DetailPanelProps) {
  const { phase } = handle.state
  const { canRun } = useStageAccess()
  const [tab, setTab] = useState(initialTab)
  const [picked, setPicked] = useState(NOTHING_PICKED)
  const isReadOnly = phase === 'approved' || phase === 'locked'
  const choice = selectionOf(check, handle.state, picked, canRun && !isReadOnly)

  const body = useKeptFocus(choice.open.length)

  function choose(next: Tab) {
    setTab(next)
    onStay()
  }
  function pick(next: ReadonlySet<string>) {
    setPicked(next)
    onStay()
  }

  return (
    <Pane aria-label="Check detail">
      <Tabs
        className={styles.tabs}
        label={`${check.name} details`}
        tabs={TABS.map(each => (each.id === 'findings' ? { ...each, count: choice.open.length } : each))}
        value={tab}
        onChange={choose}
        actions={
          <StageActionsGuard className={styles.actions}>
            <RerunButton handle={handle} check={check} />
            <FixTasksButton
              handle={handle}
              check={check}
              choice={choice}
              onCreated={() => setPicked(NOTHING_PICKED)}
            />
          </StageActionsGuard>
        }
      />
      <section ref={body} tabIndex={-1} aria-label={tab} className={styles.body}>
        {tab === 'findings' && (
          <Findings
            handle={handle}
            check={check}
            choice={choice}
            picked={picked}
            readOnly={isReadOnly}
            onPick={pick}
            onDismiss={onDismiss}
            onOutput={() => choose('output')}
          />
        )}
        {tab === 'log' && <CheckLog handle={handle} check={check} />}
        {tab === 'output' && (
          <PaneBody flush>
            <Output handle={handle} check={check} />
          </PaneBody>
        )}
        {tab === 'config' && (
          <PaneBody flush={!check.config}>
            <Config check={check} />
          </PaneBody>
        )}
      </section>
    </Pane>
  )
}

/**
 * A finding that is resolved disappears from the list, and the focus with it. The list gets the focus then, so that the
 * keyboard goes on from there, and not from the top of the window.
 */
function useKeptFocus(openCount: number) {
  const body = useRef<HTMLElement>(null)
  const lastCount = useRef(openCount)
  useEffect(() => {
    const isFocusLost = openCount < lastCount.current && document.activeElement === document.body
    lastCount.current = openCount
    if (isFocusLost) body.current?.focus({ preventScroll: true })
  }, [openCount])
  return body
}

function RerunButton({ handle, check: { key, name, status } }: Pick<DetailPanelProps, 'handle' | 'check'>) {
  const { phase, run } = handle.state
  /** In these phases there is nothing to run again yet, or not any more. */
  const isPhaseWithoutRerun = phase === 'approved' || phase === 'locked' || phase === 'not_started'

  function title() {
    if (status === 'running') return `${name} is running`
    if (hasRunEnded(handle.state)) {
      return `Run #${run!.number} is closed: every check runs again in a new run`
    }
    return `Runs ${name} again in run #${run?.number ?? 1}`
  }

  return (
    <OnlineButton
      variant="ghost"
      size="sm"
      icon={RefreshCw}
      title={title()}
      disabled={isPhaseWithoutRerun || handle.isUnavailable || status === 'running' || status === 'queued'}
      onClick={() => handle.rerun(key)}
    >
      Re-run {name}
    </OnlineButton>
  )
}

interface FixTasksButtonProps extends Pick<DetailPanelProps, 'handle' | 'check'> {
  choice: Choice
  onCreated: () => void
}

/** Has the agent fix the selected findings, or all that it can fix when none are selected. */
function FixTasksButton({ handle, check: { key, name }, choice, onCreated }: FixTasksButtonProps) {
  const { phase, run } = handle.state
  const { product } = useStageAgent()
  const { fixable, selected, selectedFixable } = choice
  const hasSelection = selected.length > 0
  const taskFindings = hasSelection ? selectedFixable : fixable

  function title() {
    if (!taskFindings.length) {
      if (hasRunEnded(handle.state)) return runEndedText(run)
      return hasSelection
        ? `None of the selected findings is one ${product} can fix`
        : `No open finding ${product} can fix`
    }
    const tasks = hasSelection
      ? `A fix task per selected finding ${product} can fix (${taskFindings.length})`
      : `A fix task per open finding (${taskFindings.length})`
    return `${tasks}; ${product} works through them, then ${name} runs again`
  }

  async function create() {
    if (!hasSelection) {
      await handle.createFixTasks(key)
      return
    }
    const ids = taskFindings.map(({ id }) => id)
    const wereCreated = await handle.createFixTasks(key, ids)
    if (wereCreated) onCreated()
  }

  // In other phases, the primary button is the one that resumes the run, or starts another.
  const isPrimary = phase === 'running' || phase === 'review'
  return (
    <OnlineButton
      variant={isPrimary ? 'primary' : 'secondary'}
      size="sm"
      icon={Wrench}
      title={title()}
      disabled={phase === 'approved' || handle.isUnavailable || !taskFindings.length}
      onClick={create}
    >
      Create fix tasks{hasSelection && ` (${selectedFixable.length})`}
    </OnlineButton>
  )
}
