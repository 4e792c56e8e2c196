/** The dialog for the test environment's setup. Which one it is depends on how the stage deploys. */
import { deployRouteOf } from '../../../../common/deployments'
import { ActionsSetupDialog } from './actions-dialog'
import { DockerSetupDialog } from './docker-dialog'
import type { SetupDialogProps } from './setup-frame'
import { VercelSetupDialog } from './vercel-dialog'

const DIALOGS = { docker: DockerSetupDialog, vercel: VercelSetupDialog, github_actions: ActionsSetupDialog }

export function SetupDialog(props: SetupDialogProps) {
  const Dialog = DIALOGS[deployRouteOf(props.handle.state.stage.tools)]
  return <Dialog {...props} />
}
