/** Lets the user choose whether support may read project files, and of which projects. */
import { Folder, FolderLock } from 'lucide-react'
import { useState } from 'react'
import type { RemoteSupportStatus } from '../../../main/mcp-support/records'
import { isSessionLive, remoteSupport } from '../../ui/data'
import { Button, Icon, InlineAlert } from '../../ui/kit'
import { AllowCodeDialog } from './allow-code-dialog'
import styles from './support.module.css'
import { BLOCKED_NOTE } from './words'

/**
 * The panel keeps no copy of the status. What is shared, and with which projects, comes in anew
 * with each render.
 */
interface ProjectFilesPanelProps {
  status: RemoteSupportStatus
  /**
   * Gets the message of a refused request, from here or from the dialog, so that the parent can
   * show it.
   */
  onFailure: (message: string) => void
}

/**
 * Shows one of two views: the shared projects with buttons to stop or change, or an offer to allow
 * some. Both views open the same dialog, which gets the ids shared so far.
 */
export function ProjectFilesPanel({ status, onFailure }: ProjectFilesPanelProps) {
  const { phase, groups, codeProjects } = status
  // Picking projects needs a live session, so both buttons that open the dialog hang on this.
  // Stopping doesn't: that button stays usable for as long as the status lists shared projects.
  const isLive = isSessionLive(phase)
  const [picking, setPicking] = useState(false)
  const [revoking, setRevoking] = useState(false)
  // Closes the dialog when the session ends. Otherwise it would open by itself in the next one.
  if (picking && !isLive) setPicking(false)

  // Takes back the permission for all projects at once. The answer is read only for a failure. On
  // success the list goes away when the parent passes a status that no longer shares anything.
  async function revoke() {
    if (revoking) return
    setRevoking(true)
    const answer = await remoteSupport.revokeCode()
    setRevoking(false)
    if (!answer.ok) onFailure(answer.message)
  }

  // Both are needed: with the group on but an empty project list, the panel still shows the offer
  // and not a warning above an empty list.
  const isSharing = groups.code && codeProjects.length > 0
  return (
    <div className={styles.files}>
      {isSharing ? (
        <>
          <InlineAlert tone="warning" title="Plovin support can read these projects’ files">
            {BLOCKED_NOTE}
          </InlineAlert>
          <ul aria-label="Shared projects" className={styles.rows}>
            {codeProjects.map(({ projectId, name, root }) => (
              <li key={projectId} className={styles.project}>
                <Icon icon={Folder} size={14} />
                <span className={styles.projectName}>{name}</span>
                <code title={root} className={styles.path}>
                  {root}
                </code>
              </li>
            ))}
          </ul>
          <div className={styles.buttons}>
            <Button loading={revoking} onClick={revoke}>
              Stop sharing files
            </Button>
            <Button variant="ghost" disabled={!isLive || revoking} onClick={() => setPicking(true)}>
              Change projects…
            </Button>
          </div>
        </>
      ) : (
        <>
          <p className={styles.text}>
            When you allow it, support can also read the code of the projects you pick, from their folders on
            this computer. {BLOCKED_NOTE}
          </p>
          <div className={styles.buttons}>
            <Button icon={FolderLock} disabled={!isLive} onClick={() => setPicking(true)}>
              Allow project files…
            </Button>
            {!isLive && <span className={styles.hint}>Turn on remote support first.</span>}
          </div>
        </>
      )}
      {picking && isLive && (
        <AllowCodeDialog
          sharedIds={codeProjects.map(({ projectId }) => projectId)}
          onFailure={onFailure}
          onClose={() => setPicking(false)}
        />
      )}
    </div>
  )
}
