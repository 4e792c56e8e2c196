// The test deployment stage, as the rest of the main process may use it.

import { handInToAgents } from '../../agents'
import { registerStage } from '../../pipeline'
import { afterTesting } from '../checks'
import { readEnvExample } from '../common/deploying/setup/variables'
import { lookAtStopped } from './drive/stopped'
import { stage08 } from './operations'
import { autoStart } from './operations/control'
import { readSetup } from './setup/store'

export { deployChanges } from './chat/deploy-changes'
export { isMendable, reportFailure } from './drive/report'
export { type Deployed, whatWasDeployed } from './record/deployed'
export { handInProduction } from './record/production'
export { readSetup }

/**
 * Called once, when the application starts. The agents of all stages are told how the product will be deployed, so they get the
 * setup, too.
 */
export function registerTestDeployment(): void {
  registerStage('deploy_test', stage08)
  afterTesting(autoStart)
  // Asking for the stage's state starts a live version again that a deployment had stopped, if the application ended before the new one
  // answered.
  lookAtStopped(projectId => {
    const refresh = true
    return stage08.state(projectId, refresh)
  })
  handInToAgents({
    async deploySetup(projectId) {
      const setup = await readSetup(projectId)
      return setup.ok ? setup.data : null
    },
    envExample: readEnvExample,
  })
}
