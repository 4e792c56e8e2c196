// Has the code analysed by the SonarQube that the user has connected.

import { CHECK_NAME } from '../../../build/findings/check-names'
import type { CheckDefinition } from '../../records'

export const sonarqube: CheckDefinition = {
  key: 'sonarqube',
  name: CHECK_NAME.sonarqube,
  toolId: 'sonarqube',
  tool: () => 'SonarQube',
  queued: () => 'Quality gate',
  async run() {
    throw new Error('This check isn’t built yet.')
  },
}
