/** Imports a design again that was changed since the last import, or another one in its place. */
import { Import } from 'lucide-react'
import { useState } from 'react'
import { ActionDialog } from '../../common'
import { initialChoice, inputOf } from '../start/import-choice'
import { ImportSourceForm } from '../start/import-source-form'
import type { LoadedStage04 } from '../use-stage04'

export function ImportDialog({ handle, onClose }: { handle: LoadedStage04; onClose: () => void }) {
  // The function runs on the first render only, so a later change of the stage doesn't overwrite
  // what the user has picked.
  const [choice, setChoice] = useState(() => initialChoice(handle.state))
  // Worked out anew on each render from the choice and the sources as they are now. While it is
  // empty the button is disabled, and `run` checks it once more before importing.
  const input = inputOf(choice, handle.state.sources)
  return (
    <ActionDialog
      title="Import the design again"
      subtitle="A new run reads the design as it is now and replaces the screens, flows and DESIGN.md."
      labels={['Import design', 'Importing…']}
      icon={Import}
      disabled={!input}
      run={async () => input && handle.importDesign(input)}
      onClose={onClose}
    >
      <ImportSourceForm handle={handle} choice={choice} onChange={setChoice} disabled={false} lead />
    </ActionDialog>
  )
}
