/** Imports the design once more, as it is now. */
import { Import } from 'lucide-react'
import { useState } from 'react'
import { ActionDialog } from '../../common'
import { initialChoice, inputOf } from '../start/import-choice'
import { ImportSourceForm } from '../start/import-source-form'
import type { LoadedStage04 } from '../use-stage04'

export function ImportDialog({ s, onClose }: { s: LoadedStage04; onClose: () => void }) {
  const [choice, setChoice] = useState(() => initialChoice(s.state))
  const input = inputOf(choice, s.state.sources)
  return (
    <ActionDialog
      title="Import the design again"
      subtitle="A new run reads the design as it is now and replaces the screens, flows and DESIGN.md."
      labels={['Import design', 'Importing…']}
      icon={Import}
      held={!input}
      run={async () => input && s.importDesign(input)}
      onClose={onClose}
    >
      <ImportSourceForm s={s} choice={choice} onChange={setChoice} disabled={false} lead />
    </ActionDialog>
  )
}
