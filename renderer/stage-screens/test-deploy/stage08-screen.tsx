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
import { isNew } from './words'

export function Stage08Screen({ projectId }: { projectId: string }) {
  const s = useStage08(projectId)
  useAutoStart(s, ({ phase }) => ['waiting', 'idle', 'failed'].includes(phase), s.start)
  return isShown(s) ? <Loaded s={s} /> : <StageLoading s={s} />
}

function Loaded({ s }: { s: LoadedStage08 }) {
  const { phase } = s.state
  const [dialog, setDialog] = useState<Dialog08 | null>(null)
  const [wanted, setWanted] = useState(false)
  const wants = useWantsSetup(s)
  if (wants !== wanted) {
    setWanted(wants)
    if (wants && !dialog) setDialog('setup')
  }
  // The screen asks for it already.
  const isSaid = phase === 'setup' && s.errorCode === 'setup_required'
  const close = () => setDialog(null)
  const setUp = () => setDialog('setup')
  return (
    <>
      <StagePage
        s={isSaid ? { ...s, error: null } : s}
        withoutRuns
        actions={<Actions08 s={s} onDialog={setDialog} />}
        head={<Header08 state={s.state} />}
        goOn={s.goOn}
        notices={<Notices08 s={s} onSetup={setUp} />}
      >
        {phase === 'locked' || isNew(s.state) ? (
          <Middle>
            <DeployEmpty s={s} onSetup={setUp} />
          </Middle>
        ) : (
          <PanesWithRail>
            <StepsPanel s={s} />
            <Rail s={s} onSetup={setUp} />
          </PanesWithRail>
        )}
      </StagePage>
      {dialog === 'setup' && <SetupDialog s={s} onClose={close} />}
      {dialog === 'rollback' && <RollbackDialog s={s} onClose={close} />}
      {dialog === 'approve' && <ApproveDialog s={s} onClose={close} />}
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
