// The connector of each service under Integrations: the code that reaches it. Services that users run or sign up for themselves
// have a folder here.

import type { ServiceId } from '../../common/tools'
import {
  appConnector,
  type Connector,
  figma,
  hostedConnector,
  hostedServer,
  penDev,
  provideLaterAreas,
  registerConnector,
} from '../integrations'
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
export { exchange } from './common/web'
export { ENGINE_IS_OFF, HOST_ENGINE_IS_OFF } from './docker/engine'
export { startRelay } from './obsidian/relay'
export { exportDocuments, reachVault } from './obsidian/vault'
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
export { sshProblem } from './ssh/problem'
export { ssh, sshFailed } from './ssh/run'
export { keepConnected } from './ssh/shared'

/**
 * The `Record` type ties this table to `ServiceId`: a new service doesn't compile until it has an
 * entry, and neither does an entry for an unknown one. The connectors are built as soon as this
 * module loads, but can be found by their id only after `registerConnectors` has run. Both GitHub
 * entries come from one factory and differ in the id they pass, which decides, for example,
 * whether `forget` may drop the shared token. `obsidianConnector` is called without arguments and
 * so uses the plugin's usual ports, whereas tests can pass others.
 */
const CONNECTORS: Record<ServiceId, Connector> = {
  plovin_platform: hostedConnector(hostedServer('plovin_platform')),
  pen_dev: appConnector(penDev),
  github: gitHubConnector('github'),
  sonarqube: sonarQubeConnector,
  docker: dockerConnector,
  cloudflare: hostedConnector(hostedServer('cloudflare')),
  nginx_proxy_manager: proxyManagerConnector,
  figma: appConnector(figma),
  ollama: ollamaConnector,
  obsidian: obsidianConnector(),
  github_actions: gitHubConnector('github_actions'),
  linear: hostedConnector(hostedServer('linear')),
  ssh: sshConnector,
  vercel: hostedConnector(hostedServer('vercel')),
  slack: slackConnector,
}

/** To be called once, at start-up. */
export function registerConnectors(): void {
  // The key in the table is the id a connector is registered under, so an entry under the wrong
  // key would answer for another service. The call below hands over functions in one object: the
  // names written after the spread would win over equal ones in `slackOperations`, and
  // `turnTarget` goes by the name `ollamaTarget` there.
  for (const [toolId, connector] of Object.entries(CONNECTORS)) registerConnector(toolId, connector)
  // `main/integrations` needs these functions, and can't import them: this folder imports it already.
  provideLaterAreas({ ...slackOperations, providerPlan, ollamaTarget: turnTarget, opencodeRunsOn })
}
