/** Deploys merged phases from the screen that builds them, and leads to where a deployment is followed. */
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { useStageAccess } from '../../../ui/session'
import { useNeighbours } from '../../common'
import { usePhaseDeploys } from '../../test-deploy/use-phase-deploys'
import type { DeployControls } from './deploy-button'

export function useDeployControls(projectId: string) {
  /** Without a stage that deploys there is nothing to control. */
  const { deployTest: stage } = useNeighbours()
  const { canDeploy } = useStageAccess()
  const enabled = stage !== null && canDeploy
  const { deploy, ...deploys } = usePhaseDeploys(projectId, enabled)
  const [error, setError] = useState<string | null>(null)
  const navigate = useNavigate()
  const onOpen = () => void navigate(`/pipeline/stage/${stage}`)
  const controls: DeployControls = {
    ...deploys,
    onOpen,
    async onDeploy(phase) {
      setError(null)
      const answer = await deploy(phase)
      // A deployment begins once the environment is set up, which the stage of test deployments asks for.
      if (answer.ok || answer.setup) onOpen()
      else setError(answer.error)
    },
  }
  return { controls: enabled ? controls : null, error, clearError: () => setError(null) }
}
