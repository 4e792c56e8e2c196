/** The dialog that is open in stage 03, with what it needs of the stage as it is now. */
import type { Deliverable, DirectionId } from '../../../../main/stages/design/identity/records'
import type { ChangeRequest } from '../../../library/comments'
import { shownDirection } from '../output/styleguide'
import type { LoadedStage03 } from '../use-stage03'
import { FileDialog } from './file-dialog'
import { RegenerateDialog, type RegenerateDialogProps } from './regenerate-dialog'
import { TokensDialog } from './tokens-dialog'

export type Dialog03 =
  { name: 'tokens'; directionId: DirectionId } | { name: 'regenerate' } | { name: 'file'; file: Deliverable }

/** With all that the dialog for a new run is given, since it may be the one that is open. */
interface OpenDialogProps extends RegenerateDialogProps {
  dialog: Dialog03
  handle: LoadedStage03
  changeRequest: ChangeRequest
}

export function OpenDialog({
  dialog,
  handle,
  selected,
  engine,
  ownLogo,
  feedback,
  onFeedback,
  onRegenerate,
  changeRequest,
  onClose,
}: OpenDialogProps) {
  const { state } = handle

  if (dialog.name === 'regenerate') {
    return (
      <RegenerateDialog
        selected={selected}
        engine={engine}
        ownLogo={ownLogo}
        feedback={feedback}
        onFeedback={onFeedback}
        onRegenerate={onRegenerate}
        onClose={onClose}
      />
    )
  }

  if (dialog.name === 'tokens') {
    // Somebody else may select another direction meanwhile: the dialog keeps to the one that it was opened for.
    const direction = state.directions.find(({ id }) => id === dialog.directionId)
    if (!direction) return null
    return (
      <TokensDialog
        direction={direction}
        onSave={tokens => handle.save({ kind: 'tokens', directionId: direction.id, tokens })}
        onClose={onClose}
      />
    )
  }

  const { fileName } = dialog.file
  const direction = shownDirection(state)
  if (!direction) return null
  return (
    <FileDialog
      file={state.deliverables.find(file => file.fileName === fileName) ?? dialog.file}
      direction={direction}
      artifact={state.artifacts[fileName] ?? null}
      changeRequest={changeRequest}
      onClose={onClose}
    />
  )
}
