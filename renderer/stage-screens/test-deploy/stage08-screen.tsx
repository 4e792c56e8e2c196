/** Stage 08: the tested code is deployed to a test environment, and approved there. */
import { useState } from 'react'
import { useStageAccess } from '../../ui/session'
import { isShown, Middle, PanesWithRail, StageLoading, StagePage, useAutoStart } from '../common'
import { Actions08, type Dialog08 } from './actions'
import { DeployEmpty } from './beginning'
import { ApproveDialog } from './dialogs/approve-dialog'
import { RollbackDialog } from './dialogs/rollback-dialog'
import { Header08 } from './header'
import { Notices08 } from './notices'
import { Rail } from './rail/rail'
import { leftSetup } from './setup/left-setup'
import { SetupDialog } from './setup/setup-dialog'
import { StepsPanel } from './steps/steps-panel'
import { type LoadedStage08, useStage08 } from './use-stage08'
import { isFirstSetup } from './words'

export function Stage08Screen({ projectId }: { projectId: string }) {
  const handle = useStage08(projectId)
  useAutoStart(handle, ({ phase }) => ['waiting', 'idle', 'failed'].includes(phase), handle.start)
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

function Loaded({ handle }: { handle: LoadedStage08 }) {
  const { phase } = handle.state
  const { dialog, openDialog, closeDialog } = useDialogs(handle)
  const openSetup = () => openDialog('setup')

  // The page asks for the setup anyway, so the refusal that says the same is left out.
  const isRefusalRedundant = phase === 'setup' && handle.errorCode === 'setup_required'
  return (
    <>
      <StagePage
        handle={isRefusalRedundant ? { ...handle, error: null } : handle}
        // The rail has a history of the deployments instead.
        withoutRuns
        actions={<Actions08 handle={handle} onDialog={openDialog} />}
        head={<Header08 state={handle.state} />}
        goOn={handle.goOn}
        notices={<Notices08 handle={handle} onSetup={openSetup} />}
      >
        {phase === 'locked' || isFirstSetup(handle.state) ? (
          <Middle>
            <DeployEmpty handle={handle} onSetup={openSetup} />
          </Middle>
        ) : (
          <PanesWithRail>
            <StepsPanel handle={handle} />
            <Rail handle={handle} onSetup={openSetup} />
          </PanesWithRail>
        )}
      </StagePage>
      {dialog === 'setup' && <SetupDialog handle={handle} onClose={closeDialog} />}
      {dialog === 'rollback' && <RollbackDialog handle={handle} onClose={closeDialog} />}
      {dialog === 'approve' && <ApproveDialog handle={handle} onClose={closeDialog} />}
    </>
  )
}

/**
 * Which dialog is open. The one for the setup opens by itself as soon as a deployment that the user wants lacks only the setup, and when
 * they come back from Integrations, where it has sent them.
 */
function useDialogs(handle: LoadedStage08) {
  const [dialog, openDialog] = useState<Dialog08 | null>(() =>
    leftSetup(handle.state.projectId) ? 'setup' : null,
  )
  const isSetupWanted = useIsSetupWanted(handle)
  const [wasSetupWanted, setWasSetupWanted] = useState(false)
  if (isSetupWanted !== wasSetupWanted) {
    setWasSetupWanted(isSetupWanted)
    if (isSetupWanted && !dialog) openDialog('setup')
  }
  return { dialog, openDialog, closeDialog: () => openDialog(null) }
}

/** Whether the setup is all that is missing for a deployment that the user has asked for. */
function useIsSetupWanted({ state, remembered, errorCode }: LoadedStage08): boolean {
  const { canDeploy } = useStageAccess()
  const { phase, pendingPhase, facts, configProblem } = state
  // What is remembered from an earlier visit may have changed since.
  if (!canDeploy || remembered || configProblem !== null) return false
  if (errorCode === 'setup_required') return true
  const hasDeployTarget = facts.host !== null || facts.vercel?.authorized === true
  return phase === 'setup' && pendingPhase !== null && hasDeployTarget
}
