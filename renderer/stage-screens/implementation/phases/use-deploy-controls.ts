/** Lets merged phases be deployed to the test environment from the screen that builds them. */
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { useStageAccess } from '../../../ui/session'
import { useNeighbours } from '../../common'
import { usePhaseDeploys } from '../../test-deploy/use-phase-deploys'
import type { DeployControls } from './deploy-button'

export function useDeployControls(projectId: string) {
  // Null where the project’s template has no stage of test deployments.
  const { deployTest: deployStage } = useNeighbours()
  const { canDeploy } = useStageAccess()
  const isEnabled = deployStage !== null && canDeploy
  const { deploy, ...deploys } = usePhaseDeploys(projectId, isEnabled)
  const [error, setError] = useState<string | null>(null)
  const navigate = useNavigate()
  const onOpen = () => void navigate(`/pipeline/stage/${deployStage}`)
  const controls: DeployControls = {
    ...deploys,
    onOpen,
    async onDeploy(phase) {
      setError(null)
      const answer = await deploy(phase)
      // Where the environment has no setup yet, that stage asks for it, and deploys afterwards.
      if (answer.ok || answer.setup) onOpen()
      else setError(answer.error)
    },
  }
  return { controls: isEnabled ? controls : null, error, clearError: () => setError(null) }
}
