/** Adds files that the user has changed themselves to the phase, or to what was mended by hand. */

import { useState } from 'react'
import { ask, useApi } from '../../../ui/data'
import { Button } from '../../../ui/kit'
import { UsersFiles } from '../../common'
import type { LoadedStage06 } from '../use-stage06'

interface TakeFilesProps {
  handle: Pick<LoadedStage06, 'state' | 'busy' | 'takeFiles'>
  ticked: readonly string[]
  onTick: (ticked: string[]) => void
  /** What the button does with the ticked files: "Add to this phase" */
  label: string
  /** Why the answer matters here. */
  children: string
}

export function TakeFiles({ handle, ticked, onTick, label, children }: TakeFilesProps) {
  const { projectId } = handle.state
  const [refusal, setRefusal] = useState<string | null>(null)
  const files = useApi(
    'stage06.users-files',
    () => ask(() => window.plovin!.stage06.usersFiles(projectId)),
    [projectId],
    { keep: false },
  )

  async function take() {
    const failure = await handle.takeFiles(ticked)
    setRefusal(failure?.message ?? null)
    if (failure) return
    onTick([])
    files.reload()
  }

  return (
    <UsersFiles
      files={files.data ?? []}
      ticked={ticked}
      onChange={onTick}
      action={
        <>
          <Button size="sm" disabled={!ticked.length || handle.busy} onClick={take}>
            {label}
          </Button>
          {refusal && <p role="alert">{refusal}</p>}
        </>
      }
    >
      {children}
    </UsersFiles>
  )
}
