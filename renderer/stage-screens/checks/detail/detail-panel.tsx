/** The check on show: what it found, what it printed, what came of it and how it ran. */
import { RefreshCw, Wrench } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { CheckView } from '../../../../main/stages/checks/records'
import { Tabs } from '../../../ui/kit'
import { StageActionsGuard, useStageAccess } from '../../../ui/session'
import { OnlineButton, Pane, PaneBody, useStageAgent } from '../../common'
import type { LoadedStage07 } from '../use-stage07'
import { closedRun, isClosed } from '../words'
import { Config } from './config'
import styles from './detail.module.css'
import { Findings } from './findings'
import { CheckLog } from './live-log'
import { Output } from './output'
import { type Choice, choiceOf } from './selection'
import { TABS, type Tab } from './tabs'

interface DetailPanelProps {
  handle: LoadedStage07
  check: CheckView
  initialTab: Tab
  /** The user has begun something with this check, which mustn’t make room for another. */
  onStay: () => void
  onDismiss: (findings: string[]) => void
}

const NOTHING_PICKED: ReadonlySet<string> = new Set()

export function DetailPanel({ handle, check, initialTab, onStay, onDismiss }: DetailPanelProps) {
  const { phase } = handle.state
  const { canRun } = useStageAccess()
  const [tab, setTab] = useState(initialTab)
  const [picked, setPicked] = useState(NOTHING_PICKED)
  const readOnly = phase === 'approved' || phase === 'locked'
  const choice = choiceOf(check, handle.state, picked, canRun && !readOnly)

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
            <Rerun handle={handle} check={check} />
            <CreateFixTasks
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
            readOnly={readOnly}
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

/** Whoever settles a finding by the keyboard goes on with the next one, and not at the top of the window. */
function useKeptFocus(open: number) {
  const body = useRef<HTMLElement>(null)
  const before = useRef(open)
  useEffect(() => {
    const isLost = open < before.current && document.activeElement === document.body
    before.current = open
    if (isLost) body.current?.focus({ preventScroll: true })
  }, [open])
  return body
}

function Rerun({ handle, check: { key, name, status } }: Pick<DetailPanelProps, 'handle' | 'check'>) {
  const { phase, run } = handle.state
  const off = phase === 'approved' || phase === 'locked' || phase === 'not_started'
  const title =
    status === 'running'
      ? `${name} is running`
      : isClosed(handle.state)
        ? `Run #${run!.number} is closed: every check runs again in a new run`
        : `Runs ${name} again in run #${run?.number ?? 1}`
  return (
    <OnlineButton
      variant="ghost"
      size="sm"
      icon={RefreshCw}
      title={title}
      disabled={off || handle.isUnavailable || status === 'running' || status === 'queued'}
      onClick={() => handle.rerun(key)}
    >
      Re-run {name}
    </OnlineButton>
  )
}

interface CreateFixTasksProps extends Pick<DetailPanelProps, 'handle' | 'check'> {
  choice: Choice
  onCreated: () => void
}

function CreateFixTasks({ handle, check: { key, name }, choice, onCreated }: CreateFixTasksProps) {
  const { phase, run } = handle.state
  const { product } = useStageAgent()
  const { fixable, selected, selectedFixable } = choice
  const some = selected.length > 0
  const wanted = some ? selectedFixable : fixable
  const then = `${product} works through them, then ${name} runs again`
  const title = wanted.length
    ? some
      ? `A fix task per selected finding ${product} can fix (${wanted.length}); ${then}`
      : `A fix task per open finding (${wanted.length}); ${then}`
    : isClosed(handle.state)
      ? closedRun(run)
      : some
        ? `None of the selected findings is one ${product} can fix`
        : `No open finding ${product} can fix`
  // Elsewhere the way on is to go on with the run, or to begin another.
  const leadsOn = phase === 'running' || phase === 'review'

  async function create() {
    if (!some) {
      await handle.createFixTasks(key)
    } else if (
      await handle.createFixTasks(
        key,
        wanted.map(({ id }) => id),
      )
    ) {
      onCreated()
    }
  }
  return (
    <OnlineButton
      variant={leadsOn ? 'primary' : 'secondary'}
      size="sm"
      icon={Wrench}
      title={title}
      disabled={phase === 'approved' || handle.isUnavailable || !wanted.length}
      onClick={create}
    >
      Create fix tasks{some && ` (${selectedFixable.length})`}
    </OnlineButton>
  )
}
