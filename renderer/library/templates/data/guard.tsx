/** Asks before unsaved changes are lost: to another template, or by leaving the screen. */
import { TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { useBlocker } from 'react-router'
import { ConfirmDialog } from '../../../ui/kit'

interface GuardOptions {
  /** Whether there is something to lose. */
  on: boolean
  /** The template with the changes. */
  name: string
  discard: () => void
}

export function useDiscardGuard({ on, name, discard }: GuardOptions) {
  const [wanted, setWanted] = useState<{ run: () => void } | null>(null)
  const blocker = useBlocker(
    ({ currentLocation, nextLocation }) => on && currentLocation.pathname !== nextLocation.pathname,
  )
  const question = { icon: TriangleAlert, cancel: 'Keep editing', busy: false }

  let dialog = null
  if (blocker.state === 'blocked') {
    dialog = (
      <ConfirmDialog
        {...question}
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
  } else if (wanted) {
    dialog = (
      <ConfirmDialog
        {...question}
        title="Discard your changes?"
        confirm="Discard changes"
        onClose={() => setWanted(null)}
        onConfirm={() => {
          setWanted(null)
          wanted.run()
        }}
      >
        Your changes to “{name}” aren’t saved.
      </ConfirmDialog>
    )
  }
  return { dialog, guard: (run: () => void) => (on ? setWanted({ run }) : run()) }
}
