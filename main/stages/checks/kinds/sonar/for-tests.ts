// For the tests of checks with SonarQube: a user's own server, connected as its users do it.

import { onTestFinished } from 'vitest'
import { startSonarQube } from '../../../../../test/doubles/sonarqube'
import { registerConnectors } from '../../../../connectors'
import { connectorFor } from '../../../../integrations/connector'
import { must } from '../../../../session/for-tests'

/** After `testTools`, whose home folder keeps the token. */
export async function connectSonarQube({ connected = true } = {}) {
  const sonar = await startSonarQube()
  onTestFinished(() => sonar.close())
  registerConnectors()
  if (connected) {
    const login = { platform: 'server', url: sonar.url, token: sonar.token }
    must(await connectorFor('sonarqube')!.configure!(login, new AbortController().signal))
  }
  return sonar
}
