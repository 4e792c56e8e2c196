/** The dialog that is open in stage 04, with what it needs of the stage as it is now. */
import type { Failure } from '../../../../main/core/result'
import type { ScreenScope, ShownScreen } from '../../../../main/stages/design/screen-flow/records'
import type { MarkShown } from '../../common'
import type { LoadedStage04 } from '../use-stage04'
import type { Thumbnails } from '../use-thumbnails'
import { AddScreenDialog } from './add-screen-dialog'
import { ApproveDialog } from './approve-dialog'
import { ImportDialog } from './import-dialog'
import { RegenerateDialog } from './regenerate-dialog'
import { ScreenDialog } from './screen-dialog'

export type Dialog04 =
  | { name: 'add' | 'reimport' | 'regenerate' }
  /** The mark is of what the user saw when they asked for the approval. Null: what is shown now counts. */
  | { name: 'approve'; markShown: MarkShown | null }
  | { name: 'screen'; screen: ShownScreen }

interface OpenDialogProps {
  dialog: Dialog04
  handle: LoadedStage04
  /** Ids of the screens that are selected to be drawn anew. */
  selected: readonly string[]
  thumbnails: Thumbnails
  feedback: string
  onFeedback: (text: string) => void
  /** Answers why the run couldn’t begin, or null. */
  onStart: (scope: ScreenScope) => Promise<Failure | null>
  onGenerateGaps: () => void
  onClose: () => void
}

export function OpenDialog({
  dialog,
  handle,
  selected,
  thumbnails,
  feedback,
  onFeedback,
  onStart,
  onGenerateGaps,
  onClose,
}: OpenDialogProps) {
  const { state } = handle
  switch (dialog.name) {
    case 'add':
      return <AddScreenDialog state={state} onStart={onStart} onClose={onClose} />
    case 'reimport':
      return <ImportDialog handle={handle} onClose={onClose} />
    case 'regenerate':
      return (
        <RegenerateDialog
          state={state}
          selected={selected}
          feedback={feedback}
          onFeedback={onFeedback}
          onStart={onStart}
          onClose={onClose}
        />
      )
    case 'approve':
      // A colleague may close the gaps meanwhile, and then there is nothing to acknowledge.
      if (!state.gaps.length) return null
      return (
        <ApproveDialog
          handle={handle}
          markShown={dialog.markShown}
          onGenerateGaps={onGenerateGaps}
          onClose={onClose}
        />
      )
    case 'screen':
      return (
        <ScreenDialog
          handle={handle}
          screen={state.screens.find(({ id }) => id === dialog.screen.id) ?? dialog.screen}
          thumbnail={thumbnails[dialog.screen.nodeId] ?? null}
          onClose={onClose}
        />
      )
  }
}
