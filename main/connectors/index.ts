// The services and servers that users bring along. Each has a folder, and a line here.

import { handIn, registerConnector } from '../integrations'
import { dockerConnector } from './docker/connector'
import { gitHubConnector } from './github/connector'
import { obsidianConnector } from './obsidian/connector'
import { ollamaConnector } from './ollama/connector'
import { opencodeRunsOn, providerPlan, turnTarget } from './ollama/turns'
import { proxyManagerConnector } from './proxy-manager/connector'
import { slackConnector, slackOperations } from './slack/connector'
import { sonarQubeConnector } from './sonarqube/connector'
import { sshConnector } from './ssh/connector'

export { hostForContainer, isLocalHost, urlForContainer } from './common/addresses'
export { exchange, ServiceError } from './common/web'
export { ENGINE_IS_OFF, HOST_ENGINE_IS_OFF } from './docker/engine'
export { startRelay } from './obsidian/relay'
export { exportDocuments, reachVault } from './obsidian/vault'
export { providerPlan, turnTarget } from './ollama/turns'
export { certificateCauses, isLimited, proxyCauses, SEE_ALL } from './proxy-manager/causes'
export {
  disableProxyHost,
  type FoundCertificate,
  findCertificate,
  findProxyHost,
  hasExpired,
  listProxyHosts,
  mayBeHidden,
  type ProxyHost,
  type ProxySession,
  pointProxyHost,
  requestCertificate,
  restoreProxyHost,
  rewriteProxyHost,
  setCertificate,
  signIn,
  upsertProxyHost,
} from './proxy-manager/client'
export { type ProxyLogin, readProxyLogin } from './proxy-manager/login'
export { askedAt, isMarked, MARK, refusedAt, withAsked, withoutAsked } from './proxy-manager/mark'
export { ProxyError } from './proxy-manager/request'
export * as slackMessages from './slack/messages'
export * as slack from './slack/post'
export { type ScannerAccess, scannerAccess } from './sonarqube/settings'
export { hostLabel, readTestHost } from './ssh/host'
export { type SshProblem, sshProblem } from './ssh/problem'
export { ssh, sshFailed } from './ssh/run'
export { keepConnected } from './ssh/shared'

/** Once, at start-up. */
export function registerConnectors(): void {
  registerConnector('github', gitHubConnector('github'))
  registerConnector('github_actions', gitHubConnector('github_actions'))
  registerConnector('nginx_proxy_manager', proxyManagerConnector)
  registerConnector('sonarqube', sonarQubeConnector)
  registerConnector('docker', dockerConnector)
  registerConnector('slack', slackConnector)
  handIn(slackOperations)
  registerConnector('ssh', sshConnector)
  registerConnector('ollama', ollamaConnector)
  registerConnector('obsidian', obsidianConnector())
  handIn({ providerPlan, ollamaTarget: turnTarget, opencodeRunsOn })
}
