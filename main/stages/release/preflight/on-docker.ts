// The checks that this computer makes before a release onto the user's own Docker host.

import type { SshHost } from '../../../../common/connections'
import { stageCalled } from '../../../../common/stage-kinds'
import {
  findCertificate,
  mayBeHidden,
  type ProxyLogin,
  type ProxySession,
  readProxyLogin,
  SEE_ALL,
  signIn,
  ssh,
  sshFailed,
  sshProblem,
} from '../../../connectors'
import { ROLLBACK_DAYS } from '../../../core/bridge/release'
import { type Env, OS } from '../../../core/platform'
import { shellQuoted } from '../../../core/process'
import { within } from '../../../core/time-limit'
import { hostPortsCheck } from '../../../deploy/compose/host-ports'
import { cloudflareReady, zoneInfo } from '../../../deploy/dns/records'
import { presenceScript } from '../../../deploy/host/ask-docker'
import { imageToRun } from '../../../deploy/host/passed'
import type { DeployPlan } from '../../../deploy/steps/records'
import { tail } from '../../../deploy/steps/text'
import { succeededDeployments } from '../../common/deploying/deployments'
import type { Live, Stage10Memory } from '../memory'
import { hostnameOf, liveNow } from '../record/live'
import { nameOf } from '../record/versions'
import type { LocalCheck, ProductionConfig } from '../records'
import { addressFreeCheck } from './address'
import { servedThroughoutCheck } from './alone'
import { asTestedChecks, readGiven } from './as-tested'
import { cloudflareItem } from './cloudflare'
import { keptForRollback, keptText } from './rollback'
import { storedDataCheck, unknownDataCheck } from './stored'
import { httpsCheck, targetCheck } from './target'

export type Checks = Stage10Memory['local']

/** For a look at the Docker host. */
const ON_HOST_MS = 45_000
/** For each question to Nginx Proxy Manager or Cloudflare. */
const ASK_MS = 20_000

export async function dockerChecks(record: Stage10Memory, env: Env): Promise<Checks> {
  const live = await liveNow(record)
  // Where something can't be told now, what was found the last time still holds.
  const { stored_data = unknownDataCheck(record), served_throughout, address_free } = record.local
  // Without any release, there is nothing live to be found out.
  const isLiveKnown = live !== null || !succeededDeployments(record).length
  const [image, cloudflare, route, rollback, storedData, servedThroughout, addressFree] = await Promise.all([
    imageCheck(record, env),
    cloudflareItem(hostnameOf(record)),
    proxyCheck(record, env),
    rollbackCheck(record, live, env),
    isLiveKnown ? storedDataCheck(record, live).catch(() => stored_data) : stored_data,
    isLiveKnown ? servedThroughoutCheck(record, live).catch(() => served_throughout) : served_throughout,
    addressFreeCheck(record, live).catch(() => address_free),
    // Answers nothing: it notes in the record what `asTestedChecks` compares below.
    readGiven(record).catch(() => {}),
  ])
  return {
    ...(image && { image_signed_scanned: image }),
    cloudflare_token_valid: cloudflare,
    dns_tunnel_ready: route,
    ...(rollback && { rollback_target_kept: rollback }),
    ...(addressFree && { address_free: addressFree }),
    ...asTestedChecks(record),
    ...(storedData && { stored_data: storedData }),
    ...(servedThroughout && { served_throughout: servedThroughout }),
  }
}

// ── Images ───────────────────────────────────────────────────────────────────────────────────────────────────────

/**
 * Whether the host has what it takes to start a version: its image, or the `container` that was made of it. Both are false if nobody can
 * tell.
 */
async function lookOnHost(
  host: SshHost,
  plan: Pick<DeployPlan, 'image' | 'version'>,
  env: Env,
  container?: string,
) {
  const image = shellQuoted(imageToRun({ plan, environment: 'production' }))
  const inspections = [
    `image inspect ${image}`,
    ...(container ? [`container inspect ${shellQuoted(container)}`] : []),
  ]
  const inspect = inspections.map(inspection => `docker ${inspection} >/dev/null 2>&1`).join(' || ')
  const answer = await ssh(host, presenceScript(inspect), env, { timeoutMs: ON_HOST_MS })
  return {
    isThere: answer.stdout.includes('present'),
    isGone: answer.stdout.includes('gone'),
    answer,
  }
}

/** Names of the services by which a version may have been tested, by the prefix of its image's name. */
const TESTED_ON: Record<string, string> = { vercel: 'Vercel', 'github-actions': 'GitHub Actions' }

async function imageCheck({ image, host, project }: Stage10Memory, env: Env): Promise<LocalCheck | null> {
  if (!host) {
    const detail = 'The Docker host isn’t set up: add it in Integrations → Docker.'
    return { passed: false, detail, toolId: 'docker' }
  }
  if (!image) return null
  const { name, version } = image
  const service = TESTED_ON[name.split(':')[0] ?? '']
  if (service) {
    const detail = `${version} was tested on ${service}, so there’s no image for ${host.host}: add ${service} to this stage to release it there, or deploy to test with Docker.`
    return { passed: false, detail, toolId: null }
  }

  const { isThere, isGone, answer } = await lookOnHost(host, { image: name, version }, env)
  if (sshFailed(answer) || answer.timedOut) {
    return { passed: false, detail: sshProblem(answer, host).message, toolId: 'docker' }
  }
  if (!isThere && !isGone) {
    const why = tail(answer.stderr, 1) || `exit ${answer.code}`
    return { passed: false, detail: `Docker isn’t responding on ${host.host}: ${why}`, toolId: 'docker' }
  }
  const detail = isThere
    ? `${name} passed the test environment · on ${host.host}`
    : `${name} isn’t on ${host.host} anymore: deploy to test (${stageCalled(project.stages, 'deploy_test')}) again.`
  return { passed: isThere, detail, toolId: null }
}

/** Whether the version before could be started again after the release. Null: there is none, or nobody knows how it was started. */
async function rollbackCheck(record: Stage10Memory, live: Live | null, env: Env): Promise<LocalCheck | null> {
  const keptRelease = keptForRollback(record)
  const { host } = record
  if (!keptRelease || !host) return null
  // `upcoming`: the version is still live, and this release is about to replace it.
  const { called, entry, upcoming } = keptRelease
  if (!entry) return null
  if (entry.plan.vercel) {
    const detail = `${called} was released on Vercel: Vercel keeps its deployment (roll back to it with Vercel on the stage)`
    return { passed: true, detail, toolId: null }
  }

  const { isThere, isGone } = await lookOnHost(host, entry.plan, env, entry.plan.container)
  if (!isThere && !isGone) return record.local.rollback_target_kept ?? null
  if (isGone && !live) {
    const detail = `${called}’s image is gone from ${host.host}: a rollback couldn’t start it.`
    return { passed: false, detail, toolId: null }
  }
  if (isGone && live) {
    // Waiting doesn't bring it back, and nobody may be kept from getting production up again: so the check passes.
    const liveText = whatIsLive(record, live, entry.plan.container)
    const detail = `${called} is gone from ${host.host}, so there’s no rollback to it · ${liveText}`
    return { passed: true, detail, toolId: null }
  }
  const detail = upcoming
    ? `${called} is live: it stays on ${host.host} for ${ROLLBACK_DAYS} days after the switch`
    : `${called} kept on ${host.host} until ${keptText(record, keptRelease)}`
  return { passed: true, detail, toolId: null }
}

function whatIsLive(record: Stage10Memory, live: Live, goneContainer: string): string {
  if (live.otherAddress) {
    return `${live.otherAddress} still answers at ${hostnameOf(record)}: a release that fails leads back there`
  }
  // The container may have been seen as live just before it went.
  if (live.version === null || live.container === goneContainer) return 'nothing is live there'
  return `${nameOf(record, live.version)} is live`
}

// ── The name and the proxy ───────────────────────────────────────────────────────────────────────────────────────

const toolId = 'nginx_proxy_manager'

async function proxyCheck(record: Stage10Memory, env: Env): Promise<LocalCheck> {
  const login = await readProxyLogin()
  if (!login) {
    const detail = `Nginx Proxy Manager isn’t set up on ${OS.thisDevice}: sign in to it in Integrations.`
    return { passed: false, detail, toolId }
  }
  try {
    const session = await signIn(login, within(ASK_MS))
    const { config } = record
    if (config) return await routeItem(record, config, session, login, env)
    const detail = `The production name → Nginx Proxy Manager (${new URL(login.url).host})`
    return { passed: true, detail, toolId: null }
  } catch (error) {
    return { passed: false, detail: `Nginx Proxy Manager: ${(error as Error).message}`, toolId }
  }
}

async function routeItem(
  { project, host }: Stage10Memory,
  config: ProductionConfig,
  session: ProxySession,
  { url }: ProxyLogin,
  env: Env,
): Promise<LocalCheck> {
  const { hostname, ports, autoHostPorts } = config
  const hostPorts = ports.length ? ports.map(port => port.host) : autoHostPorts
  const [target, published, certificate, zone, isHidden] = await Promise.all([
    targetCheck(config, { proxyHost: new URL(url).hostname, dockerHost: host?.host ?? null }),
    host &&
      hostPortsCheck(
        host,
        { projectId: project.id, ports: hostPorts, areChosen: ports.length > 0 },
        env,
      ).catch(() => null),
    // Null when nobody can tell whether there is a certificate.
    findCertificate(session, [hostname], within(ASK_MS)).then(Boolean, () => null),
    cloudflareReady().then(ready => (ready ? zoneInfo(hostname, within(ASK_MS)) : null)),
    mayBeHidden(session, hostname, within(ASK_MS)).catch(() => false),
  ])

  if (published?.status === 'fail') {
    const shownPorts = ports.length
      ? ports.map(port => `${port.container}→${port.host}`).join(', ')
      : autoHostPorts.join(' / ')
    return { passed: false, detail: `Ports ${shownPorts}: ${published.detail}`, toolId: null }
  }

  // A certificate that nobody could look for is taken to be there. The text below says that it wasn't seen.
  const https = httpsCheck(config, certificate ?? true, zone)
  if (!target.passed) {
    const also = https.passed ? '' : ` Also: ${https.detail}`
    return { passed: false, detail: `${target.detail}${also}`, toolId: null }
  }
  if (!https.passed) return { ...https, toolId: 'cloudflare' }

  const served = certificate === null ? 'couldn’t list Nginx Proxy Manager’s certificates' : https.detail
  const note = [
    published?.status === 'warn' ? ` · host ports: ${published.detail}` : '',
    isHidden ? ` · if ${hostname} has another user’s proxy host, ${SEE_ALL}` : '',
  ].join('')
  return { passed: true, detail: `${target.detail} · ${served}${note}`, toolId: null }
}
