/** Shows what applying the pipeline file would change in the project, and applies or overwrites it. */
import { FileWarning } from 'lucide-react'
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import type { PipelineFileState } from '../../../main/pipeline/pipeline-file/records'
import type { ChangePlan, Project } from '../../../main/session/records'
import { useConnectivity } from '../../ui/data'
import { Button, Dialog, InlineAlert } from '../../ui/kit'
import { OnlineButton, StageActionsGuard } from '../../ui/session'
import { BlockedAlert, effectNote, StageChanges } from '../changes'
import type { FileActions } from './actions'
import styles from './pipeline-file.module.css'
import { applyDisabledReason, applyLabel, detachNote, reviewSubtitle } from './words'

interface PipelineFileDialogProps {
  project: Project
  state: PipelineFileState
  /**
   * Never null here: the card renders the dialog only with a plan. A new comparison replaces it
   * while the dialog is open, so everything shown has to be derived from the props on each render.
   */
  plan: ChangePlan
  /**
   * Has to be the card's own result of useFileActions. A second call of the hook would have its
   * own busy and error, and the card wouldn't notice what runs here.
   */
  actions: FileActions
  onClose: () => void
}

export function PipelineFileDialog({ project, state, plan, actions, onClose }: PipelineFileDialogProps) {
  const { online } = useConnectivity()
  // busy is 'apply', 'keep' or null. Either action locks the dialog and its Close button, but only
  // the button that was pressed shows a spinner; the other is disabled.
  const { busy, error } = actions
  // Whatever the main process does with the file by itself, as when it writes it after a change of the project.
  const isSyncing = Boolean(state.busy && !busy)
  // The text is both the switch and the tooltip of the apply button. A running "apply" isn't
  // passed as a reason, since the button shows that by its spinner. "Keep" doesn't depend on this
  // text, so overwriting the file has its own conditions.
  const disabledReason = applyDisabledReason(online, plan, isSyncing || busy === 'keep')
  const templateNote = detachNote(project)

  // Returns a handler and runs nothing yet, which is why the buttons can call it while rendering.
  const closeAfter = (action: () => Promise<boolean>) => async () => {
    // Closes only if the action was carried out. When applying fails with 'conflict', for
    // instance, the action starts a new comparison and answers false: the dialog stays open with
    // the error, and shows the new plan when it arrives.
    if (await action()) onClose()
  }

  // The note about the effect is left out when something blocks the plan, as the alert in the body
  // then says why. A plan can also be without changes to the stages, and the body says so instead
  // of showing an empty list.
  return (
    <Dialog
      size="lg"
      icon={FileWarning}
      iconTone="warning"
      title={`Changes in ${PIPELINE_FILE_PATH}`}
      subtitle={reviewSubtitle(plan, project, state.base)}
      busy={busy !== null}
      onClose={onClose}
      footerNote={plan.blocked.length ? null : effectNote(plan, project.stages)}
      footer={
        <>
          <Button disabled={busy !== null} onClick={onClose}>
            Close
          </Button>
          <StageActionsGuard>
            <OnlineButton
              loading={busy === 'keep'}
              disabled={isSyncing || busy === 'apply'}
              onClick={closeAfter(actions.keep)}
            >
              Keep Plovin’s pipeline
            </OnlineButton>
            <Button
              variant="primary"
              loading={busy === 'apply'}
              disabled={Boolean(disabledReason)}
              title={disabledReason}
              onClick={closeAfter(actions.apply)}
            >
              {applyLabel(plan)}
            </Button>
          </StageActionsGuard>
        </>
      }
    >
      <div className={styles.review}>
        {state.status === 'conflict' && (
          <InlineAlert tone="warning" title="Changed in Plovin and in the file">
            Applying the file replaces what changed in Plovin since they last matched. Keeping Plovin’s
            pipeline overwrites the file.
          </InlineAlert>
        )}
        <BlockedAlert title="The file can’t be applied yet." blocked={plan.blocked} />
        {templateNote && <p className={styles.text}>{templateNote}</p>}
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
        {plan.changes.length > 0 ? (
          <StageChanges changes={plan.changes} stages={project.stages} />
        ) : (
          <p className={styles.text}>The stages stay as they are.</p>
        )}
      </div>
    </Dialog>
  )
}
