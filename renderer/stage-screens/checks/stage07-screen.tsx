/** Stage 07: the product’s checks run, and what they find is mended or dismissed until the result can be approved. */
import { useState } from 'react'
import { useSearchParams } from 'react-router'
import type { CheckKey, CheckView, Stage07View } from '../../../main/stages/checks/records'
import { useStageAccess } from '../../ui/session'
import { isShown, Middle, Panes, StageLoading, StagePage, TestSettingsDialog, useAutoStart } from '../common'
import { Actions07 } from './actions'
import { TestingEmpty } from './beginning'
import { DetailPanel } from './detail/detail-panel'
import { tabOf } from './detail/tabs'
import { ApproveDialog } from './dialogs/approve-dialog'
import { DismissDialog } from './dialogs/dismiss-dialog'
import { Header07 } from './header'
import { Notices07 } from './notices'
import { ChecksPanel } from './panel/checks-panel'
import styles from './stage07-screen.module.css'
import { type LoadedStage07, useStage07 } from './use-stage07'
import { canStart07 } from './words'

export function Stage07Screen({ projectId }: { projectId: string }) {
  const handle = useStage07(projectId)
  useAutoStart(handle, ({ phase }) => phase === 'not_started', handle.start)
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

type Open = { dialog: 'dismiss'; findings: readonly string[] } | { dialog: 'approve' | 'settings' }

function Loaded({ handle }: { handle: LoadedStage07 }) {
  const { state } = handle
  const { phase, checks } = state
  const { canRun } = useStageAccess()
  const [address] = useSearchParams()
  const [open, setOpen] = useState<Open | null>(null)
  const [picked, setPicked] = useState<CheckKey | null>(null)
  const [last, setLast] = useState<CheckKey | null>(null)
  const check = checkToShow(state, { picked, last })
  if ((check?.key ?? null) !== last) setLast(check?.key ?? null)

  const close = () => setOpen(null)
  // What has been settled meanwhile is no longer asked about.
  const toDismiss =
    open?.dialog === 'dismiss'
      ? checks
          .flatMap(({ findings }) => findings)
          .filter(({ id, resolution }) => resolution === 'open' && open.findings.includes(id))
      : []

  return (
    <>
      <StagePage
        handle={handle}
        withoutRuns
        actions={
          <Actions07
            handle={handle}
            onApprove={() => setOpen({ dialog: 'approve' })}
            onSettings={() => setOpen({ dialog: 'settings' })}
          />
        }
        head={<Header07 state={state} />}
        goOn={handle.resume}
        notices={<Notices07 handle={handle} />}
      >
        {check && phase !== 'locked' ? (
          <Panes className={styles.panes}>
            <ChecksPanel checks={checks} selected={check.key} onSelect={setPicked} />
            <DetailPanel
              key={check.key}
              handle={handle}
              check={check}
              initialTab={tabOf(address.get('tab'))}
              onStay={() => setPicked(check.key)}
              onDismiss={findings => setOpen({ dialog: 'dismiss', findings })}
            />
          </Panes>
        ) : (
          <Middle>
            <TestingEmpty handle={handle} />
          </Middle>
        )}
      </StagePage>
      {toDismiss.length > 0 && <DismissDialog handle={handle} findings={toDismiss} onClose={close} />}
      {open?.dialog === 'approve' && <ApproveDialog handle={handle} onClose={close} />}
      {open?.dialog === 'settings' && (
        <TestSettingsDialog
          projectId={state.projectId}
          onRunOnce={canRun && canStart07(state) ? testing => handle.startWith({ testing }) : undefined}
          onSaved={() => void handle.reload()}
          onClose={close}
        />
      )}
    </>
  )
}

interface Looked {
  /** The user’s choice. */
  picked: CheckKey | null
  /** On show until now. */
  last: CheckKey | null
}

/** The one that was picked, else the one that needs a look. */
function checkToShow(
  { checks, working }: Pick<Stage07View, 'checks' | 'working'>,
  { picked, last }: Looked,
): CheckView | null {
  const named = (key: CheckKey | null | undefined) => checks.find(check => check.key === key)
  return (
    named(picked) ??
    checks.find(({ open }) => open > 0) ??
    named(working?.check) ??
    checks.find(({ status }) => status === 'running') ??
    named(last) ??
    checks[0] ??
    null
  )
}
