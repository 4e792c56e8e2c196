/** A page to work in: the top bar, the stage’s head and notices, and under them panes from edge to edge. */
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
  /** Without the stage’s runs in the top bar. */
  withoutRuns?: boolean
  /** In the top bar, behind the stage’s runs. */
  actions: ReactNode
  /** The run header with the gate. */
  head: ReactNode
  /** What “Resume” or “Try again” does. */
  goOn: () => Promise<unknown>
  /** What has to be said over the panes, besides what every stage says. */
  notices?: ReactNode
  /** What only this stage can do about the last refusal. */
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
  const unreachable = handle.errorCode === 'integration_unreachable'
  return (
    <Refusal
      error={handle.error}
      title={unreachable ? 'A tool of this stage needs attention' : undefined}
      actions={
        <>
          <WayOn
            way={handle.errorWay}
            onMended={handle.errorWay?.open === 'install' ? handle.clearError : undefined}
          />
          {children}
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
