/** Asks before unsaved changes are lost: to another template, or by leaving the screen. */
import { TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { useBlocker } from 'react-router'
import { ConfirmDialog } from '../../../ui/kit'

interface GuardOptions {
  /** Whether there are changes that could be lost. */
  hasChanges: boolean
  /** The name of the template with the changes. */
  name: string
  discard: () => void
}

/** `guard` runs an action that would lose the changes: at once when there are none, or else when the user agrees. */
export function useDiscardGuard({ hasChanges, name, discard }: GuardOptions) {
  const [pendingAction, setPendingAction] = useState<{ run: () => void } | null>(null)
  const blocker = useBlocker(
    ({ currentLocation, nextLocation }) => hasChanges && currentLocation.pathname !== nextLocation.pathname,
  )
  const dialogProps = { icon: TriangleAlert, cancel: 'Keep editing', busy: false }

  let dialog = null
  if (blocker.state === 'blocked') {
    dialog = (
      <ConfirmDialog
        {...dialogProps}
        title="Leave without saving?"
        confirm="Leave without saving"
        onClose={() => blocker.reset()}
        onConfirm={() => {
          discard()
          blocker.proceed()
        }}
      >
        Your changes to “{name}” aren’t saved. Leaving discards them.
      </ConfirmDialog>
    )
  } else if (pendingAction) {
    dialog = (
      <ConfirmDialog
        {...dialogProps}
        title="Discard your changes?"
        confirm="Discard changes"
        onClose={() => setPendingAction(null)}
        onConfirm={() => {
          setPendingAction(null)
          pendingAction.run()
        }}
      >
        Your changes to “{name}” aren’t saved.
      </ConfirmDialog>
    )
  }

  const guard = (run: () => void) => (hasChanges ? setPendingAction({ run }) : run())
  return { dialog, guard }
}
