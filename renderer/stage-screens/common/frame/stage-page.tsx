/** The screen of a stage: the top bar, the stage’s head and notices, and under them panes from edge to edge. */
import type { ReactNode } from 'react'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import type { Run } from '../../../../main/session/records'
import { Button } from '../../../ui/kit'
import { Refusal } from '../notices/refusal'
import { RunningElsewhere } from '../notices/running-elsewhere'
import { WayOn } from '../notices/way-on'
import { RunHistory } from './run-history'
import styles from './stage-page.module.css'
import type { Shown, StageHandle } from './stage-view'
import { TopBar } from './top-bar'

type Handle = Shown<StageHandle<StageView & { runs: readonly Run[] }>>

interface StagePageProps {
  handle: Handle
  /** Leaves the history of runs out of the top bar. */
  withoutRuns?: boolean
  /** Buttons in the top bar, after the history of runs. */
  actions: ReactNode
  /** Usually a `StageHead`. */
  head: ReactNode
  /** What “Resume” or “Try again” does. */
  goOn: () => Promise<unknown>
  /** The stage's own notices, over the panes. */
  notices?: ReactNode
  /** Buttons for what only this stage can do about the last refusal. */
  afterRefusal?: ReactNode
  children: ReactNode
}

export const StagePage = ({
  handle,
  withoutRuns = false,
  actions,
  head,
  goOn,
  notices,
  afterRefusal,
  children,
}: StagePageProps) => (
  <>
    <TopBar>
      {!withoutRuns && <RunHistory runs={handle.state.runs} />}
      {actions}
    </TopBar>
    <div className={styles.head}>{head}</div>
    <div className={styles.notices}>
      <RunningElsewhere handle={handle} goOn={goOn} />
      {notices}
      <LastRefusal handle={handle}>{afterRefusal}</LastRefusal>
    </div>
    {children}
  </>
)

function LastRefusal({ handle, children }: { handle: Handle; children: ReactNode }) {
  const isToolUnreachable = handle.errorCode === 'integration_unreachable'
  return (
    <Refusal
      error={handle.error}
      title={isToolUnreachable ? 'A tool of this stage needs attention' : undefined}
      actions={
        <>
          <WayOn
            way={handle.errorWay}
            // Once the tool is installed, the refusal is out of date. What was refused isn’t tried again by itself.
            onMended={handle.errorWay?.open === 'install' ? handle.clearError : undefined}
          />
          {children}
          {/* The page still shows what it did at an earlier visit, since the stage couldn’t be loaded. */}
          {handle.remembered && (
            <Button size="sm" onClick={handle.reload}>
              Try again
            </Button>
          )}
        </>
      }
      onDismiss={handle.clearError}
    />
  )
}
