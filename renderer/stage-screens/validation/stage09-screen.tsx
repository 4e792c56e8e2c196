/** Stage 09: a browser tries out the deployed product, to validate each requirement of the features document. */
import { useState } from 'react'
import type { Stage09View } from '../../../main/stages/validation/records'
import type { ChangeRequest } from '../../library/comments'
import { useStageAccess } from '../../ui/session'
import {
  isShown,
  Middle,
  PanesWithRail,
  StageLoading,
  StagePage,
  TestSettingsDialog,
  useAutoStart,
} from '../common'
import { Actions09 } from './actions'
import { ValidationEmpty } from './beginning'
import { AccountDialog } from './dialogs/account-dialog'
import { type Ignorable, IgnoreDialog } from './dialogs/ignore-dialog'
import { Header09 } from './header'
import { Notices09 } from './notices'
import { Rail } from './rail/rail'
import { ResultsPanel } from './results/results-panel'
import { type LoadedStage09, useStage09 } from './use-stage09'
import { canStart09, hasNothingToShow } from './words'

/**
 * Splits loading from showing: the dialog state lives in `Loaded`, which mounts once there is a
 * view to show.
 */
export function Stage09Screen({ projectId }: { projectId: string }) {
  const handle = useStage09(projectId)
  // The condition looks at the phase alone. A stage that is locked or has no target has a phase of
  // its own and doesn't meet it, while a canceled run can leave the phase at 'not_started' (see
  // `wasCanceled`) and does.
  useAutoStart(handle, ({ phase }) => phase === 'not_started', handle.start)
  // `isShown` also narrows the type: `Loaded` reads `handle.state` without checking that it is
  // there.
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

/**
 * Holds the one piece of state that the actions, the notices, the results and the rail share:
 * which dialog is open. As it is a single value, opening one dialog replaces another.
 */
function Loaded({ handle }: { handle: LoadedStage09 }) {
  const { state } = handle
  const { canRun } = useStageAccess()
  /** An object stands for the dialog that ignores this scenario or requirement. */
  const [dialog, setDialog] = useState<'settings' | 'account' | Ignorable | null>(null)
  const closeDialog = () => setDialog(null)
  const openAccountDialog = () => setDialog('account')
  // The dialogs stand beside the page, so they don't depend on which panes it shows. Both
  // `onIgnore` handlers bring their item into one shape for `IgnoreDialog`: a scenario gives its
  // key as `id` and its error as `detail`, a requirement its id and its note. The `typeof` check
  // is needed because 'settings' and 'account' are truthy as well.
  return (
    <>
      <StagePage
        handle={handle}
        withoutRuns
        actions={<Actions09 handle={handle} onSettings={() => setDialog('settings')} />}
        head={<Header09 state={state} />}
        goOn={handle.start}
        notices={<Notices09 handle={handle} onAccount={openAccountDialog} />}
      >
        {hasNothingToShow(state) ? (
          <Middle>
            <ValidationEmpty handle={handle} />
          </Middle>
        ) : (
          <PanesWithRail>
            <ResultsPanel
              handle={handle}
              changeRequest={changeRequestOf(handle)}
              onIgnore={({ key, name, error }) =>
                setDialog({ kind: 'scenario', id: key, title: name, detail: error })
              }
            />
            <Rail
              handle={handle}
              onAccount={openAccountDialog}
              onIgnore={({ id, text, note }) =>
                setDialog({ kind: 'requirement', id, title: text, detail: note })
              }
            />
          </PanesWithRail>
        )}
      </StagePage>
      {dialog === 'settings' && (
        <TestSettingsDialog
          projectId={state.projectId}
          onRunOnce={canRun && canStart09(state) ? testing => handle.startWith({ testing }) : undefined}
          onSaved={() => void handle.reload()}
          onClose={closeDialog}
        />
      )}
      {dialog === 'account' && <AccountDialog handle={handle} onClose={closeDialog} />}
      {dialog && typeof dialog === 'object' && (
        <IgnoreDialog handle={handle} target={dialog} onClose={closeDialog} />
      )}
    </>
  )
}

/** Lets people who comment on the report have the validation run again. Null: there is no report yet. */
function changeRequestOf(handle: LoadedStage09): ChangeRequest | null {
  const { projectId, stage, run, report, phase } = handle.state
  if (!report) return null
  // `send` is the plain start, so a run begun from a comment takes no one-time settings and
  // doesn't ask for a new plan.
  return {
    projectId,
    stageNumber: stage.number,
    afterRun: run?.number ?? null,
    send: handle.start,
    unavailable: whyNoRerun(phase),
  }
}

/**
 * Goes by the phase alone, unlike `canStart09`: an approved validation gives a reason here even
 * when it is outdated. Null means that nothing stands in the way.
 */
function whyNoRerun(phase: Stage09View['phase']): string | null {
  if (phase === 'running') return 'The validation is running.'
  if (phase === 'approved') return 'The validation is approved.'
  return null
}
