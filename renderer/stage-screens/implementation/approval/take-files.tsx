/** Adds files that the user has changed themselves to the phase, or to what was mended by hand. */
import { useState } from 'react'
import { ask, useApi } from '../../../ui/data'
import { Button, InlineAlert } from '../../../ui/kit'
import { UsersFiles } from '../../common'
import type { LoadedStage06 } from '../use-stage06'

/** The user's own files, and those of them that are ticked. */
export function useUsersFiles(projectId: string) {
  const { data, loading, error, reload } = useApi(
    'stage06.users-files',
    () => ask(() => window.plovin!.stage06.usersFiles(projectId)),
    [projectId],
    { keep: false },
  )
  /** Null: the user hasn't ticked anything yet. */
  const [choice, setTicked] = useState<readonly string[] | null>(null)
  const files = data ?? []
  /** The agent has worked on these, too. */
  const agentsFiles = files.flatMap(({ path, belongs }) => (belongs ? path : []))
  return {
    files,
    /** Nobody knows yet what there is to ask. */
    isLoading: loading,
    /** Why nobody knows which files there are. */
    failure: error,
    agentsFiles,
    ticked: choice ?? agentsFiles,
    setTicked,
    reload,
  }
}

interface TakeFilesProps {
  handle: Pick<LoadedStage06, 'busy' | 'takeFiles'>
  usersFiles: ReturnType<typeof useUsersFiles>
  /** What the button does with the ticked files: "Add to this phase" */
  label: string
  /** What it does when none is ticked. Missing: nothing. */
  labelForNone?: string
  /** Why the answer matters here. */
  children: string
}

export function TakeFiles({ handle, usersFiles, label, labelForNone, children }: TakeFilesProps) {
  const { files, isLoading, failure, ticked, setTicked, reload } = usersFiles
  const [refusal, setRefusal] = useState<string | null>(null)

  async function take() {
    const failure = await handle.takeFiles(ticked)
    setRefusal(failure?.message ?? null)
    if (failure) return
    setTicked([])
    reload()
  }

  if (failure || (labelForNone && !isLoading && !files.length)) {
    return (
      <InlineAlert
        tone={failure ? 'warning' : 'info'}
        title={
          failure
            ? 'Couldn’t find out which of your files aren’t part of the product'
            : 'No changes of yours are left to ask about'
        }
        actions={
          <>
            {failure && (
              <Button size="sm" onClick={reload}>
                Try again
              </Button>
            )}
            {labelForNone && (
              <Button size="sm" variant="primary" disabled={handle.busy} onClick={take}>
                {failure ? labelForNone : 'Continue'}
              </Button>
            )}
          </>
        }
      >
        {refusal ?? failure}
      </InlineAlert>
    )
  }
  return (
    <UsersFiles
      files={files}
      ticked={ticked}
      onChange={setTicked}
      action={
        <>
          <Button
            size="sm"
            variant={labelForNone ? 'primary' : 'secondary'}
            disabled={!(ticked.length || labelForNone) || handle.busy}
            onClick={take}
          >
            {ticked.length ? label : (labelForNone ?? label)}
          </Button>
          {!labelForNone && ticked.length > 0 && 'Add them before you approve, or take the ticks away.'}
          {refusal && <p role="alert">{refusal}</p>}
        </>
      }
    >
      {children}
    </UsersFiles>
  )
}
