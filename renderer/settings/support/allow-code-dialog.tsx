/**
 * Lets the user pick the projects whose files support may read. The main process then asks once more in a window of its
 * own, which names the folders.
 */
import { FolderLock } from 'lucide-react'
import { useState } from 'react'
import type { CodeCandidate } from '../../../main/mcp-support/records'
import { remoteSupport, useApi } from '../../ui/data'
import { Checkbox, Dialog, FormButtons, InlineAlert, SkeletonBar, SkeletonBlock } from '../../ui/kit'
import styles from './support.module.css'
import { BLOCKED_NOTE } from './words'

interface AllowCodeDialogProps {
  /** The ids of the projects that are shared already. */
  sharedIds: string[]
  /**
   * Called when the files weren't allowed. The dialog doesn't show this message itself, and stays
   * open with the picks as they were.
   */
  onFailure: (message: string) => void
  onClose: () => void
}

export function AllowCodeDialog({ sharedIds, onFailure, onClose }: AllowCodeDialogProps) {
  const { data, loading, error } = useApi('remoteSupport.codeCandidates', remoteSupport.codeCandidates, [], {
    keep: false,
  })
  // Starts with what is shared already. `sharedIds` counts at the first render only, so a later
  // change to it doesn't touch the picks.
  const [picked, setPicked] = useState(new Set(sharedIds))
  const [saving, setSaving] = useState(false)

  // Empty until the list has loaded, which also keeps the submit button disabled and the footer
  // note away.
  const projects = data ?? []
  // A shared project may be gone from this computer: only those in the list count.
  const listedIds = projects.map(({ projectId }) => projectId)
  // With a and b shared and b and c in the list, this gives b: a stays in `picked`, but is neither
  // counted nor sent. The order is that of the list.
  const chosenIds = listedIds.filter(id => picked.has(id))

  function pick(id: string, isPicked: boolean) {
    // A copy, since React compares state by identity: changing the set in place would draw nothing
    // anew.
    const next = new Set(picked)
    if (isPicked) next.add(id)
    else next.delete(id)
    setPicked(next)
  }

  async function allow() {
    // Submitting the dialog leads here directly, so the conditions of the button are checked
    // again: nothing is sent without a project or while a request is still running.
    if (saving || chosenIds.length === 0) return
    setSaving(true)
    // Sends the whole selection, including projects that were shared before and are still ticked,
    // not just the new ones.
    const answer = await remoteSupport.allowCode(chosenIds)
    setSaving(false)
    if (answer.ok) onClose()
    else onFailure(answer.message)
  }

  return (
    <Dialog
      title="Allow project files"
      subtitle="Pick the projects Plovin support may read. You confirm once more in the next window."
      icon={FolderLock}
      iconTone="warning"
      busy={saving}
      onClose={onClose}
      onSubmit={allow}
      footerNote={projects.length > 0 && `${chosenIds.length} of ${projects.length} selected`}
      footer={
        <FormButtons
          busy={saving}
          onCancel={onClose}
          cancel={{ variant: 'ghost' }}
          disabled={chosenIds.length === 0}
        >
          Allow files
        </FormButtons>
      }
    >
      {error && (
        <InlineAlert tone="danger" title="Couldn’t list the projects">
          {error}
        </InlineAlert>
      )}
      {!error && loading && (
        <SkeletonBlock label="Looking for projects on this computer">
          {[1, 2, 3].map(row => (
            <SkeletonBar key={row} className={styles.loadingRow} />
          ))}
        </SkeletonBlock>
      )}
      {!error && !loading && <Projects projects={projects} picked={picked} disabled={saving} onPick={pick} />}
    </Dialog>
  )
}

interface ProjectsProps {
  projects: CodeCandidate[]
  /**
   * May hold ids that aren't in `projects`. It is read-only here; changes go up through `onPick`.
   */
  picked: ReadonlySet<string>
  disabled: boolean
  onPick: (id: string, isPicked: boolean) => void
}

function Projects({ projects, picked, disabled, onPick }: ProjectsProps) {
  // This is drawn only after loading without an error, so an empty list means that there is no
  // project to offer, not that the search is still going on.
  if (projects.length === 0) {
    return (
      <p className={styles.text}>
        No project has a checkout on this computer yet. Clone or import a project first.
      </p>
    )
  }
  return (
    <div className={styles.files}>
      <div className={styles.choices}>
        {projects.map(({ projectId, name, root }) => (
          <Checkbox
            key={projectId}
            label={name}
            description={root}
            checked={picked.has(projectId)}
            disabled={disabled}
            onChange={event => onPick(projectId, event.target.checked)}
          />
        ))}
      </div>
      <InlineAlert tone="warning">{BLOCKED_NOTE}</InlineAlert>
    </div>
  )
}
