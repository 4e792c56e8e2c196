/** Offers to create the project’s repository when a stage couldn’t clone it because it isn’t there. */
import { Plus, RotateCcw, TriangleAlert } from 'lucide-react'
import { useAction } from '../../../ui/data'
import { Button, Icon } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import styles from './missing-repository.module.css'
import { WayOn } from './way-on'

interface MissingRepositoryProps {
  /** "owner/name" */
  repository: string
  /**
   * Shown as it is, above any error from creating the repository.
   */
  message: string
  /** The stage can't be asked for anything at the moment. */
  pending: boolean
  /** Runs the stage’s step again, which clones the repository. */
  onRetry: () => void
}

/**
 * Two steps make up the way out: creating the repository, then running the stage's step again
 * through `onRetry`. "Try again" takes the second step alone, for a repository that has turned up
 * in the meantime. It is disabled during creation, so the step doesn't start before the repository
 * is there.
 */
export function MissingRepository({ repository, message, pending, onRetry }: MissingRepositoryProps) {
  const { busy, error, run } = useAction<'create'>()
  // "acme/shop" gives owner "acme" and name "shop". Without a slash the name is empty, and
  // anything after a second slash is dropped.
  const [owner = '', name = ''] = repository.split('/')
  const create = async () => {
    const created = await run(
      'create',
      () => window.plovin!.repos.createRepository({ owner, name, private: true }),
      'Couldn’t create the repository.',
    )
    // Only a success goes on to the retry. After a failure the panel stays with the error in it,
    // and the button can be pressed again.
    if (created.ok) onRetry()
  }
  return (
    <section aria-label="Missing repository" className={styles.panel}>
      <p className={styles.message}>
        <Icon icon={TriangleAlert} className={styles.icon} />
        <span>{message}</span>
      </p>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
      <div className={styles.actions}>
        <StageActionsGuard>
          <Button variant="primary" icon={Plus} loading={busy !== null} disabled={pending} onClick={create}>
            <span className={styles.words}>
              Create <code>{repository}</code> on GitHub
            </span>
          </Button>
          <WayOn way={{ open: 'address' }} size="md" onMended={onRetry} />
          <Button variant="ghost" icon={RotateCcw} disabled={pending || busy !== null} onClick={onRetry}>
            Try again
          </Button>
        </StageActionsGuard>
      </div>
      <p className={styles.hint}>Private, with an initial commit. Plovin then clones it and continues.</p>
    </section>
  )
}
