/** Takes the place of a screen that has failed, so that the rest of the window stays usable. */
import { RotateCcw, TriangleAlert } from 'lucide-react'
import { useEffect } from 'react'
import { forgetApiCache } from '../data'
import { Button, EmptyState } from '../kit'
import styles from './screen-failure.module.css'

export function ScreenFailure() {
  // Read again, an answer that a screen can’t show would fail it for ever.
  useEffect(forgetApiCache, [])
  return (
    <div role="alert" className={styles.failure}>
      <EmptyState
        icon={TriangleAlert}
        title="This screen ran into a problem"
        description="Running stages go on. Reload the window to open the screen again."
        actions={
          <Button icon={RotateCcw} onClick={() => window.location.reload()}>
            Reload
          </Button>
        }
      />
    </div>
  )
}
