/** Stage 09: a browser tries on the test address what the features document promises, until the result can be approved. */
import { useState } from 'react'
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

export function Stage09Screen({ projectId }: { projectId: string }) {
  const handle = useStage09(projectId)
  useAutoStart(handle, ({ phase }) => phase === 'not_started', handle.start)
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

function Loaded({ handle }: { handle: LoadedStage09 }) {
  const { state } = handle
  const { canRun } = useStageAccess()
  const [dialog, setDialog] = useState<'settings' | 'account' | Ignorable | null>(null)
  const close = () => setDialog(null)
  const askAccount = () => setDialog('account')
  return (
    <>
      <StagePage
        handle={handle}
        withoutRuns
        actions={<Actions09 handle={handle} onSettings={() => setDialog('settings')} />}
        head={<Header09 state={state} />}
        goOn={handle.start}
        notices={<Notices09 handle={handle} onAccount={askAccount} />}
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
              onAccount={askAccount}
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
          onClose={close}
        />
      )}
      {dialog === 'account' && <AccountDialog handle={handle} onClose={close} />}
      {dialog && typeof dialog === 'object' && (
        <IgnoreDialog handle={handle} target={dialog} onClose={close} />
      )}
    </>
  )
}

/** A comment on the report has the validation run again. */
function changeRequestOf(handle: LoadedStage09): ChangeRequest | null {
  const { projectId, stage, run, report, phase } = handle.state
  return (
    report && {
      projectId,
      stageNumber: stage.number,
      afterRun: run?.number ?? null,
      send: handle.start,
      unavailable:
        phase === 'running'
          ? 'The validation is running.'
          : phase === 'approved'
            ? 'The validation is approved.'
            : null,
    }
  )
}
