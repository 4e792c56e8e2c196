/** Shows Build-plan.md as it would be saved now, with the comments on its last saved version. */
import type { Stage05View } from '../../../../main/stages/build/plan/records'
import { type ChangeRequest, useComments } from '../../../library/comments'
import { Dialog } from '../../../ui/kit'
import { CommentableMarkdown } from '../../common'
import styles from './dialogs.module.css'

/**
 * The Markdown shown is the preview, while the comments and the version number belong to the saved
 * artifact, so the two can differ when there are unsaved changes. The subtitle tells the user
 * which of these cases it is.
 */
interface PreviewDialogProps {
  state: Pick<Stage05View, 'buildPlan' | 'preview' | 'unsaved'>
  changeRequest: ChangeRequest
  onClose: () => void
}

export function PreviewDialog({ state, changeRequest, onClose }: PreviewDialogProps) {
  const { buildPlan } = state
  const comments = useComments(buildPlan)
  return (
    <Dialog title="Build-plan.md" subtitle={versionText(state)} size="lg" flush onClose={onClose}>
      <div className={styles.preview}>
        <CommentableMarkdown
          artifact={buildPlan}
          source={state.preview ?? ''}
          comments={comments}
          changeRequest={changeRequest}
        />
      </div>
    </Dialog>
  )
}

/**
 * With version 3 saved and changes pending it gives "v3 + your changes — approving saves it as
 * v4"; without changes, "v3 · approved" or "v3 · draft". Any approval other than 'approved' reads
 * as draft.
 */
function versionText({ buildPlan, unsaved }: PreviewDialogProps['state']): string {
  if (!buildPlan) return 'Not saved yet'
  const { currentVersion, approval } = buildPlan
  if (unsaved) return `v${currentVersion} + your changes — approving saves it as v${currentVersion + 1}`
  return `v${currentVersion} · ${approval === 'approved' ? 'approved' : 'draft'}`
}
