/** Asks before a project leaves the workspace. */
import { Trash2 } from 'lucide-react'
import type { ProjectCard } from '../../../main/session/records'
import { useAction } from '../../ui/data'
import { OS } from '../../ui/format'
import { ConfirmDialog } from '../../ui/kit'
import styles from './projects-screen.module.css'

interface DeleteProjectDialogProps {
  project: ProjectCard
  onClose: () => void
  onDeleted: () => void
}

/**
 * Leaves closing after a success to the caller: `onDeleted` is called without `onClose`. After a
 * refusal, such as a stage that is still running, the dialog stays with the error in it, and
 * confirming again makes another attempt.
 */
export function DeleteProjectDialog({ project, onClose, onDeleted }: DeleteProjectDialogProps) {
  const { busy, error, run } = useAction<'delete'>()
  // `busy` is null while nothing runs. The label and the dialog's busy state both hang on this one
  // value, so they can't disagree.
  const isDeleting = busy !== null

  async function confirm() {
    const result = await run(
      'delete',
      () => window.plovin!.pipeline.deleteProject(project.id),
      'Couldn’t delete the project.',
    )
    if (result.ok) onDeleted()
  }

  return (
    <ConfirmDialog
      icon={Trash2}
      title={`Delete ${project.name}?`}
      subtitle={<span className={styles.mono}>{project.repository}</span>}
      confirm={isDeleting ? 'Deleting…' : 'Delete project'}
      busy={isDeleting}
      error={error}
      onClose={onClose}
      onConfirm={confirm}
    >
      <p>
        The project and its pipeline — stages, runs and artifacts — are removed from your workspace. You can’t
        undo this from the app.
      </p>
      <p className={styles.hint}>The repository and any copy on {OS.thisDevice} stay as they are.</p>
    </ConfirmDialog>
  )
}
