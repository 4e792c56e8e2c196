/** Asks before a project leaves the workspace. */
import { Trash2 } from 'lucide-react'
import type { ProjectCard } from '../../../main/session/records'
import { useAction } from '../../ui/data'
import { OS } from '../../ui/format'
import { Button, Dialog, InlineAlert } from '../../ui/kit'
import styles from './projects-screen.module.css'

export interface DeleteProjectDialogProps {
  project: ProjectCard
  onClose: () => void
  onDeleted: () => void
}

export function DeleteProjectDialog({ project, onClose, onDeleted }: DeleteProjectDialogProps) {
  const { busy, error, run } = useAction<'delete'>()
  const deleting = busy !== null
  async function confirm() {
    const result = await run(
      'delete',
      () => window.plovin!.pipeline.deleteProject(project.id),
      'Couldn’t delete the project.',
    )
    if (result.ok) onDeleted()
  }
  return (
    <Dialog
      role="alertdialog"
      size="sm"
      icon={Trash2}
      iconTone="danger"
      title={`Delete ${project.name}?`}
      subtitle={<span className={styles.mono}>{project.repository}</span>}
      busy={deleting}
      onClose={onClose}
      footer={
        <>
          <Button disabled={deleting} onClick={onClose}>
            Cancel
          </Button>
          <Button variant="danger" loading={deleting} onClick={confirm}>
            {deleting ? 'Deleting…' : 'Delete project'}
          </Button>
        </>
      }
    >
      <div className={styles.question}>
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
        <p>
          The project and its pipeline — stages, runs and artifacts — are removed from your workspace. You
          can’t undo this from the app.
        </p>
        <p className={styles.hint}>The repository and any copy on {OS.thisDevice} stay as they are.</p>
      </div>
    </Dialog>
  )
}
