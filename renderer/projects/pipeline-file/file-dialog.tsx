/** What applying the pipeline file would change in the project, before it does. */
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
  plan: ChangePlan
  actions: FileActions
  onClose: () => void
}

export function PipelineFileDialog({ project, state, plan, actions, onClose }: PipelineFileDialogProps) {
  const { online } = useConnectivity()
  const { busy, error } = actions
  const detached = detachNote(project)
  /** Something else is being done to the file. */
  const syncing = Boolean(state.busy && !busy)
  const disabledReason = applyDisabledReason(online, plan, syncing || busy === 'keep')
  const closing = (act: () => Promise<boolean>) => async () => {
    if (await act()) onClose()
  }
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
              disabled={syncing || busy === 'apply'}
              onClick={closing(actions.keep)}
            >
              Keep Plovin’s pipeline
            </OnlineButton>
            <Button
              variant="primary"
              loading={busy === 'apply'}
              disabled={Boolean(disabledReason)}
              title={disabledReason}
              onClick={closing(actions.apply)}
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
        {detached && <p className={styles.text}>{detached}</p>}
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
