/** Where the product answers and what it is given, for whichever way the stage deploys. */
import { DockerSetupDialog } from './docker-dialog'
import type { SetupDialogProps } from './setup-frame'

export type { SetupDialogProps }

export const SetupDialog = (props: SetupDialogProps) => <DockerSetupDialog {...props} />
