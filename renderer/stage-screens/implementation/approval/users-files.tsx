/** Asks which of the user’s own uncommitted files belong to the product. The others stay in the folder, and nobody gets them. */
import { useState } from 'react'
import { ask, useApi } from '../../../ui/data'
import { counted } from '../../../ui/format'
import { Button, Checkbox, InlineAlert } from '../../../ui/kit'
import type { LoadedStage06 } from '../use-stage06'
import styles from './approval.module.css'

/**
 * Takes just the parts of the handle that it uses, so a caller needs no complete one.
 */
interface UsersFilesProps {
  handle: Pick<LoadedStage06, 'state' | 'busy' | 'takeFiles'>
  /** Why the answer matters here. */
  children: string
}

/**
 * Reads the files itself and keeps the ticks until they are taken along.
 */
export function UsersFiles({ handle, children }: UsersFilesProps) {
  const { projectId } = handle.state
  // Starts empty: no file goes along unless the user ticks it.
  const [picked, setPicked] = useState<readonly string[]>([])
  const [refusal, setRefusal] = useState<string | null>(null)
  const files = useApi(
    'stage06.users-files',
    () => ask(() => window.plovin!.stage06.usersFiles(projectId)),
    [projectId],
    { keep: false },
  )
  // Shows nothing while the list is loading, when it couldn't be read and when it is empty. Hooks
  // have to stay above this line, or their number would differ between renders.
  if (!files.data?.length) return null

  // A refusal comes back as a value and keeps the ticks, so the user can try again with the same
  // choice. On success the ticks go first and the list is read anew; otherwise files that have
  // just been taken would still count as picked. An earlier refusal is cleared by the next
  // success.
  async function take() {
    const failure = await handle.takeFiles(picked)
    setRefusal(failure?.message ?? null)
    if (failure) return
    setPicked([])
    files.reload()
  }

  return (
    <InlineAlert
      tone="warning"
      title={`${counted(files.data.length, 'file')} of yours ${files.data.length === 1 ? 'isn’t' : 'aren’t'} committed`}
    >
      {children}
      <ul aria-label="Your files that aren’t committed" className={styles.usersFiles}>
        {files.data.map(file => (
          <li key={file}>
            <Checkbox
              label={<code>{file}</code>}
              checked={picked.includes(file)}
              onChange={event =>
                setPicked(event.target.checked ? [...picked, file] : picked.filter(other => other !== file))
              }
            />
          </li>
        ))}
      </ul>
      <Button size="sm" disabled={!picked.length || handle.busy} onClick={take}>
        {picked.length ? `Take ${counted(picked.length, 'file')} along` : 'Take along'}
      </Button>
      {refusal && <p role="alert">{refusal}</p>}
    </InlineAlert>
  )
}
