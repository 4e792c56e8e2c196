/** Asks before unsaved changes are lost: to another template or tool, or by leaving the screen. */
import { TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { useBlocker } from 'react-router'
import { ConfirmDialog } from '../kit'

interface Changes {
  /** Whether there are changes that could be lost. */
  hasChanges: boolean
  /** What they are made to, as a template or a tool. */
  name: string
}

const QUESTION = { icon: TriangleAlert, cancel: 'Keep editing', busy: false }

/** `guard` runs an action that would lose the changes: at once when there are none, or else when the user agrees. */
export function useDiscardQuestion({ hasChanges, name }: Changes) {
  const [pendingAction, setPendingAction] = useState<{ run: () => void } | null>(null)
  const dialog = pendingAction && (
    <ConfirmDialog
      {...QUESTION}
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
  const guard = (run: () => void) => (hasChanges ? setPendingAction({ run }) : run())
  return { dialog, guard }
}

interface GuardOptions extends Changes {
  /** Only where the changes would outlive the screen. */
  discard?: () => void
}

/** As `useDiscardQuestion`, and it also asks before the user leaves for another screen. */
export function useDiscardGuard({ hasChanges, name, discard }: GuardOptions) {
  const { dialog, guard } = useDiscardQuestion({ hasChanges, name })
  const blocker = useBlocker(
    ({ currentLocation, nextLocation }) => hasChanges && currentLocation.pathname !== nextLocation.pathname,
  )
  if (blocker.state !== 'blocked') return { dialog, guard }

  const leavingDialog = (
    <ConfirmDialog
      {...QUESTION}
      title="Leave without saving?"
      confirm="Leave without saving"
      onClose={() => blocker.reset()}
      onConfirm={() => {
        discard?.()
        blocker.proceed()
      }}
    >
      Your changes to “{name}” aren’t saved. Leaving discards them.
    </ConfirmDialog>
  )
  return { dialog: leavingDialog, guard }
}
