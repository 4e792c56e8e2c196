/** Asks which of the user’s own files belong to the product, and runs the checks again that haven’t seen the product with these. */
import { useState } from 'react'
import { someOf } from '../../../common/texts'
import { Button } from '../../ui/kit'
import { UsersFiles } from '../common'
import type { LoadedStage07 } from './use-stage07'

/** The files that are ticked, until the user ticks others those that the checks have run with. */
export function usePickedFiles({ state }: Pick<LoadedStage07, 'state'>) {
  const [choice, setTicked] = useState<readonly string[] | null>(null)
  const belonging = state.usersFiles.flatMap(({ path, belongs }) => (belongs ? path : []))
  const ticked = choice ?? belonging
  const hasChanged = ticked.length !== belonging.length || ticked.some(path => !belonging.includes(path))
  return { ticked, setTicked, hasChanged }
}

/** The checks that have to run again when others of the user’s files belong to the product: "Build & run" */
export const checksOfProduct = ({ checks }: Pick<LoadedStage07['state'], 'checks'>): string =>
  someOf(checks.flatMap(({ isOfProduct, name }) => (isOfProduct ? name : [])))

interface PickFilesProps {
  handle: Pick<LoadedStage07, 'state' | 'busy' | 'pickFiles'>
  picked: ReturnType<typeof usePickedFiles>
  /** The checks have to run again before the ticked files can go into the product. */
  needsCheck: boolean
  /** Stands beside the button. */
  reason?: string
  /** The checks run again. */
  onPicked?: () => void
  children: string
}

export function PickFiles({ handle, picked, needsCheck, reason, onPicked, children }: PickFilesProps) {
  const { ticked, setTicked } = picked
  const [refusal, setRefusal] = useState<string | null>(null)

  async function pick() {
    const failure = await handle.pickFiles(ticked)
    setRefusal(failure?.message ?? null)
    if (failure) return
    setTicked(null)
    onPicked?.()
  }

  return (
    <UsersFiles
      files={handle.state.usersFiles}
      ticked={ticked}
      onChange={setTicked}
      action={
        needsCheck && (
          <>
            <Button size="sm" disabled={handle.busy} onClick={pick}>
              Check again with these files
            </Button>
            {reason}
            {refusal && <p role="alert">{refusal}</p>}
          </>
        )
      }
    >
      {children}
    </UsersFiles>
  )
}
