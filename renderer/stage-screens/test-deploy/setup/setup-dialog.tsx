/** Where the product answers and what it is given, for whichever way the stage deploys. */
import type { LoadedStage08 } from '../use-stage08'

export interface SetupDialogProps {
  s: LoadedStage08
  onClose: () => void
}

/** This isn’t built yet. */
export const SetupDialog = (_: SetupDialogProps) => null
