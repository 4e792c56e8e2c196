/** Takes the place of a screen that has failed, so that the rest of the window stays usable. */
import { Download, RotateCcw, TriangleAlert, Undo2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import { forgetApiCache, updateAvailable, useUpdateDialog, useUpdates } from '../data'
import { Button, EmptyState } from '../kit'
import styles from './screen-failure.module.css'

export function ScreenFailure({ error }: { error: unknown }) {
  // The screen may have failed over an answer that was kept on disk, and would fail over it again after each reload.
  useEffect(forgetApiCache, [])
  // After an update, a version that shows only this makes way for the one before.
  useEffect(() => window.plovin?.updates.tellScreen(false), [])
  return (
    <div role="alert" className={styles.failure}>
      <EmptyState
        icon={TriangleAlert}
        title="This screen ran into a problem"
        description={
          <>
            Running stages go on. Reload the window to open the screen again.
            <code className={styles.reason}>{error instanceof Error ? error.message : String(error)}</code>
          </>
        }
        actions={
          <>
            <Button variant="primary" icon={RotateCcw} onClick={() => window.location.reload()}>
              Reload
            </Button>
            <OtherVersions />
          </>
        }
      />
    </div>
  )
}

/** When reloading doesn't help, another version may. */
function OtherVersions() {
  const updates = useUpdates()
  const { show } = useUpdateDialog()
  const [versionBefore, setVersionBefore] = useState<string | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  useEffect(() => {
    window.plovin?.updates.versionBefore().then(setVersionBefore, () => {})
  }, [])

  async function goBack() {
    const result = await window
      .plovin!.updates.goBack()
      .catch((error: Error) => ({ ok: false, error }) as const)
    if (!result.ok) setProblem(result.error.message)
  }

  /** Going back may have failed just now, or in an earlier life of this window, which has ended here again. */
  const shownProblem = problem ?? (updates.apply.status === 'failed' ? updates.apply.error.message : null)
  return (
    <>
      {updateAvailable(updates) && (
        <Button icon={Download} onClick={show}>
          Install {updates.available?.version}
        </Button>
      )}
      {versionBefore && (
        <Button icon={Undo2} onClick={goBack}>
          Go back to {versionBefore}
        </Button>
      )}
      {shownProblem && <p className={styles.reason}>{shownProblem}</p>}
    </>
  )
}
