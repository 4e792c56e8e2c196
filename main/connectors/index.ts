// The services and servers that users bring along. Each has a folder, and a line here.

import { registerConnector } from '../integrations'
import { gitHubConnector } from './github/connector'

export { hostLabel, readTestHost, type SshHost } from './ssh/host'
export { type SshProblem, sshProblem } from './ssh/problem'
export { ssh, sshFailed } from './ssh/run'

/** Once, at start-up. */
export function registerConnectors(): void {
  registerConnector('github', gitHubConnector('github'))
  registerConnector('github_actions', gitHubConnector('github_actions'))
}
