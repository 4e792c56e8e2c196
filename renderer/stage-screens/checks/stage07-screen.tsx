/** Stage 07: runs the checks on the product. Their findings are fixed or dismissed until the result can be approved. */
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

/**
 * Splits loading from showing: `Loaded` mounts only once `isShown` accepts the handle, so its code
 * can read `state` without asking whether it is there. Its picked check and open dialog live in
 * that component, and are lost if the handle stops being shown.
 */
export function Stage07Screen({ projectId }: { projectId: string }) {
  const handle = useStage07(projectId)
  // Only `not_started` qualifies, so a stage that is interrupted or in review isn’t started from
  // here.
  useAutoStart(handle, ({ phase }) => phase === 'not_started', handle.start)
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

/** `findings`: the ids of those that the user wants to dismiss. */
type OpenDialog = { name: 'dismiss'; findings: readonly string[] } | { name: 'approve' | 'settings' }

function Loaded({ handle }: { handle: LoadedStage07 }) {
  const { state } = handle
  const { phase, checks } = state
  const { canRun } = useStageAccess()
  const [address] = useSearchParams()
  // One value for all the dialogs, so opening one replaces another.
  const [dialog, setDialog] = useState<OpenDialog | null>(null)
  const closeDialog = () => setDialog(null)

  // Stays set once the user has picked, or has stayed on a check through `onStay`. Findings that
  // open in another check then don’t take the view away.
  const [pickedKey, setPickedKey] = useState<CheckKey | null>(null)
  const [lastShownKey, setLastShownKey] = useState<CheckKey | null>(null)
  const check = checkToShow(state, { pickedKey, lastShownKey })
  // Sets state while rendering, which React answers by rendering again at once. The comparison is
  // what ends this: without it every pass would ask for another. The second pass finds the same
  // check, now also as the last one shown.
  if ((check?.key ?? null) !== lastShownKey) setLastShownKey(check?.key ?? null)

  // Findings that were resolved while the dialog is open aren’t asked about any more.
  const idsToDismiss = dialog?.name === 'dismiss' ? dialog.findings : []
  // Worked out anew on each render: of three ids with one fixed meanwhile, two are left. With none
  // left, the dialog isn’t rendered.
  const toDismiss = checks
    .flatMap(({ findings }) => findings)
    .filter(({ id, resolution }) => resolution === 'open' && idsToDismiss.includes(id))

  // The `key` on the detail panel gives each check a fresh panel, so nothing typed or opened for
  // one carries over to the next. A locked stage shows the empty state even if it has checks.
  return (
    <>
      <StagePage
        handle={handle}
        withoutRuns
        actions={
          <Actions07
            handle={handle}
            onApprove={() => setDialog({ name: 'approve' })}
            onSettings={() => setDialog({ name: 'settings' })}
          />
        }
        head={<Header07 state={state} />}
        goOn={handle.resume}
        notices={<Notices07 handle={handle} />}
      >
        {check && phase !== 'locked' ? (
          <Panes className={styles.panes}>
            <ChecksPanel checks={checks} selected={check.key} onSelect={setPickedKey} />
            <DetailPanel
              key={check.key}
              handle={handle}
              check={check}
              initialTab={tabOf(address.get('tab'))}
              onStay={() => setPickedKey(check.key)}
              onDismiss={findings => setDialog({ name: 'dismiss', findings })}
            />
          </Panes>
        ) : (
          <Middle>
            <TestingEmpty handle={handle} />
          </Middle>
        )}
      </StagePage>
      {toDismiss.length > 0 && <DismissDialog handle={handle} findings={toDismiss} onClose={closeDialog} />}
      {dialog?.name === 'approve' && <ApproveDialog handle={handle} onClose={closeDialog} />}
      {dialog?.name === 'settings' && (
        <TestSettingsDialog
          projectId={state.projectId}
          onRunOnce={canRun && canStart07(state) ? testing => handle.startWith({ testing }) : undefined}
          onSaved={() => void handle.reload()}
          onClose={closeDialog}
        />
      )}
    </>
  )
}

interface ShownBefore {
  /** Null: the user hasn’t picked a check. */
  pickedKey: CheckKey | null
  /**
   * Keeps the view in place when a run ends: if the third check ran last and nothing is open, it
   * stays on show instead of giving way to `checks[0]`.
   */
  lastShownKey: CheckKey | null
}

/** The check that the user has picked. Otherwise one with open findings, the one that runs, or the one shown last. */
function checkToShow(
  { checks, working }: Pick<Stage07View, 'checks' | 'working'>,
  { pickedKey, lastShownKey }: ShownBefore,
): CheckView | null {
  // A null or undefined key matches no check, so the chain below moves on to its next step.
  const checkWith = (key: CheckKey | null | undefined) => checks.find(check => check.key === key)
  // The order is the rule. With nothing picked, a check with 2 open findings wins over one that is
  // running. Null comes out only for an empty list.
  return (
    checkWith(pickedKey) ??
    checks.find(({ open }) => open > 0) ??
    checkWith(working?.check) ??
    checks.find(({ status }) => status === 'running') ??
    checkWith(lastShownKey) ??
    checks[0] ??
    null
  )
}
