/** Lets the user choose the folder on this computer that new projects are cloned into. */
import { Folder } from 'lucide-react'
import { useState } from 'react'
import type { CloneFolder, ReposStatus } from '../../../main/git/repositories/records'
import { formatFreeSpace } from '../../ui/format'
import { Button, Icon } from '../../ui/kit'
import styles from './repositories.module.css'
import type { Repos } from './use-repos'

/**
 * Passes on two states of the same `busy`: the button spins only for `clone_folder`, but is
 * blocked during any other action on the repositories, too.
 */
export function CloneFolderField({ status, repos }: { status: ReposStatus; repos: Repos }) {
  // What went wrong with the last choice, as a text for the user. Each choice overwrites it with
  // its own result, so null after a later attempt removes the alert and brings the note about new
  // projects back.
  const [problem, setProblem] = useState<string | null>(null)
  const { cloneFolder } = status
  return (
    <div className={styles.folderField}>
      <div className={styles.folderHead}>
        <span className={styles.folderLabel}>Local clone folder</span>
        <span className={styles.note}>{formatFreeSpace(cloneFolder.freeBytes)}</span>
      </div>
      <CloneFolderInput
        folder={cloneFolder}
        busy={repos.busy === 'clone_folder'}
        disabled={repos.busy !== null}
        onChoose={async () => setProblem(await repos.chooseCloneFolder())}
      />
      {problem ? (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      ) : (
        <p className={styles.note}>
          New projects are cloned into <code>{`${cloneFolder.display}/<repository>`}</code>. Projects already
          cloned stay where they are.
        </p>
      )}
    </div>
  )
}

interface CloneFolderInputProps {
  /**
   * May be missing, as long as the folder isn't known. Then a default path is shown, without a
   * tooltip.
   */
  folder: CloneFolder | null | undefined
  /**
   * Wins over `disabled`: while the choice itself is being saved both are true, and the button
   * shows that it is loading instead of being disabled.
   */
  busy: boolean
  disabled: boolean
  onChoose: () => void
}

/** Only the folder and its button: the onboarding asks for it, too. */
export const CloneFolderInput = ({ folder, busy, disabled, onChoose }: CloneFolderInputProps) => (
  <div className={styles.folder}>
    <Icon icon={Folder} className={styles.folderIcon} />
    <code title={folder?.path} className={styles.path}>
      {folder?.display ?? '~/Plovin'}
    </code>
    <Button variant="link" loading={busy} disabled={disabled && !busy} onClick={onChoose}>
      {busy ? 'Saving…' : 'Choose…'}
    </Button>
  </div>
)
