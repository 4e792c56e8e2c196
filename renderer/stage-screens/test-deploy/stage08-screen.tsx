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
  const [dialog, setDialog] = useState<Dialog08 | null>(null)
  const [wanted, setWanted] = useState(false)
  const wants = useWantsSetup(handle)
  if (wants !== wanted) {
    setWanted(wants)
    if (wants && !dialog) setDialog('setup')
  }
  // The screen asks for it already.
  const isSaid = phase === 'setup' && handle.errorCode === 'setup_required'
  const close = () => setDialog(null)
  const setUp = () => setDialog('setup')
  return (
    <>
      <StagePage
        handle={isSaid ? { ...handle, error: null } : handle}
        withoutRuns
        actions={<Actions08 handle={handle} onDialog={setDialog} />}
        head={<Header08 state={handle.state} />}
        goOn={handle.goOn}
        notices={<Notices08 handle={handle} onSetup={setUp} />}
      >
        {phase === 'locked' || isFirstSetup(handle.state) ? (
          <Middle>
            <DeployEmpty handle={handle} onSetup={setUp} />
          </Middle>
        ) : (
          <PanesWithRail>
            <StepsPanel handle={handle} />
            <Rail handle={handle} onSetup={setUp} />
          </PanesWithRail>
        )}
      </StagePage>
      {dialog === 'setup' && <SetupDialog handle={handle} onClose={close} />}
      {dialog === 'rollback' && <RollbackDialog handle={handle} onClose={close} />}
      {dialog === 'approve' && <ApproveDialog handle={handle} onClose={close} />}
    </>
  )
}

/** Nothing but the setup is missing for what the user has just asked for. */
function useWantsSetup({ state, remembered, errorCode }: LoadedStage08): boolean {
  const { canDeploy } = useStageAccess()
  const { phase, pendingPhase, facts, configProblem } = state
  if (!canDeploy || remembered || configProblem !== null) return false
  const canSetUp = facts.host !== null || facts.vercel?.authorized === true
  return errorCode === 'setup_required' || (phase === 'setup' && pendingPhase !== null && canSetUp)
}
