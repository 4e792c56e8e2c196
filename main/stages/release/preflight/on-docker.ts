// What this computer finds out before a release onto the user's own host.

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
import { freeCheck } from './address'
import { aloneCheck } from './alone'
import { asTestedChecks, readGiven } from './as-tested'
import { cloudflareItem } from './cloudflare'
import { keptForRollback, keptText } from './rollback'
import { storedCheck, untold } from './stored'
import { httpsCheck, targetCheck } from './target'

export type Checks = Stage10Memory['local']

const ON_HOST_MS = 45_000
const ASK_MS = 20_000

export async function dockerChecks(record: Stage10Memory, env: Env): Promise<Checks> {
  const live = await liveNow(record)
  const { stored_data = untold(record), served_throughout, address_free } = record.local
  // Where that can't be told now, what was found last still holds.
  const isKnown = live !== null || !succeededDeployments(record).length
  const [image, cloudflare, route, rollback, stored, alone, free] = await Promise.all([
    imageCheck(record, env),
    cloudflareItem(hostnameOf(record)),
    proxyCheck(record, env),
    rollbackCheck(record, live, env),
    isKnown ? storedCheck(record, live).catch(() => stored_data) : stored_data,
    isKnown ? aloneCheck(record, live).catch(() => served_throughout) : served_throughout,
    freeCheck(record, live).catch(() => address_free),
    readGiven(record).catch(() => {}),
  ])
  return {
    ...(image && { image_signed_scanned: image }),
    cloudflare_token_valid: cloudflare,
    dns_tunnel_ready: route,
    ...(rollback && { rollback_target_kept: rollback }),
    ...(free && { address_free: free }),
    ...asTestedChecks(record),
    ...(stored && { stored_data: stored }),
    ...(alone && { served_throughout: alone }),
  }
}

// ── Images ───────────────────────────────────────────────────────────────────────────────────────────────────────

/** `container`: where it is still there, nothing else is needed. */
async function isOnHost(
  host: SshHost,
  plan: Pick<DeployPlan, 'image' | 'version'>,
  env: Env,
  container?: string,
) {
  const image = shellQuoted(imageToRun({ plan, environment: 'production' }))
  const looks = [
    `image inspect ${image}`,
    ...(container ? [`container inspect ${shellQuoted(container)}`] : []),
  ]
  const inspect = looks.map(look => `docker ${look} >/dev/null 2>&1`).join(' || ')
  const answer = await ssh(host, presenceScript(inspect), env, { timeoutMs: ON_HOST_MS })
  return { there: answer.stdout.includes('present'), gone: answer.stdout.includes('gone'), answer }
}

async function imageCheck({ image, host, project }: Stage10Memory, env: Env): Promise<LocalCheck | null> {
  if (!host) {
    const detail = 'The Docker host isn’t set up: add it in Integrations → Docker.'
    return { passed: false, detail, toolId: 'docker' }
  }
  if (!image) return null
  const { name, version } = image
  const service = { vercel: 'Vercel', 'github-actions': 'GitHub Actions' }[name.split(':')[0] ?? '']
  if (service) {
    const detail = `${version} was tested on ${service}, so there’s no image for ${host.host}: add ${service} to this stage to release it there, or deploy to test with Docker.`
    return { passed: false, detail, toolId: null }
  }
  const { there, gone, answer } = await isOnHost(host, { image: name, version }, env)
  if (sshFailed(answer) || answer.timedOut) {
    return { passed: false, detail: sshProblem(answer, host).message, toolId: 'docker' }
  }
  if (!there && !gone) {
    const why = tail(answer.stderr, 1) || `exit ${answer.code}`
    return { passed: false, detail: `Docker isn’t responding on ${host.host}: ${why}`, toolId: 'docker' }
  }
  const detail = there
    ? `${name} passed the test environment · on ${host.host}`
    : `${name} isn’t on ${host.host} anymore: deploy to test (${stageCalled(project.stages, 'deploy_test')}) again.`
  return { passed: there, detail, toolId: null }
}

async function rollbackCheck(record: Stage10Memory, live: Live | null, env: Env): Promise<LocalCheck | null> {
  const kept = keptForRollback(record)
  const { host } = record
  if (!kept || !host) return null
  const { called, entry, upcoming } = kept
  if (!entry) return null
  if (entry.plan.vercel) {
    const detail = `${called} was released on Vercel: Vercel keeps its deployment (roll back to it with Vercel on the stage)`
    return { passed: true, detail, toolId: null }
  }
  const { there, gone } = await isOnHost(host, entry.plan, env, entry.plan.container)
  if (!there && !gone) return record.local.rollback_target_kept ?? null
  if (gone) {
    // What is gone doesn't come back by waiting, and nobody may be kept from getting production up again.
    if (live) {
      // The container may have been seen before it went.
      const isThere = live.container !== entry.plan.container
      const now =
        live.version !== null && isThere ? `${nameOf(record, live.version)} is live` : 'nothing is live there'
      const elsewhere = `${live.at} still answers at ${hostnameOf(record)}: a release that fails leads back there`
      const detail = `${called} is gone from ${host.host}, so there’s no rollback to it · ${live.at ? elsewhere : now}`
      return { passed: true, detail, toolId: null }
    }
    const detail = `${called}’s image is gone from ${host.host}: a rollback couldn’t start it.`
    return { passed: false, detail, toolId: null }
  }
  const detail = upcoming
    ? `${called} is live: it stays on ${host.host} for ${ROLLBACK_DAYS} days after the switch`
    : `${called} kept on ${host.host} until ${keptText(record, kept)}`
  return { passed: true, detail, toolId: null }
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
  const wanted = ports.length ? ports.map(port => port.host) : autoHostPorts
  const [target, published, certificate, zone, isHidden] = await Promise.all([
    targetCheck(config, { proxyHost: new URL(url).hostname, dockerHost: host?.host ?? null }),
    host && hostPortsCheck(host, wanted, project.id, ports.length > 0, env).catch(() => null),
    // Null: nobody knows.
    findCertificate(session, [hostname], within(ASK_MS)).then(Boolean, () => null),
    cloudflareReady().then(ready => (ready ? zoneInfo(hostname, within(ASK_MS)) : null)),
    mayBeHidden(session, hostname, within(ASK_MS)).catch(() => false),
  ])
  if (published?.status === 'fail') {
    const shown = ports.length
      ? ports.map(port => `${port.container}→${port.host}`).join(', ')
      : autoHostPorts.join(' / ')
    return { passed: false, detail: `Ports ${shown}: ${published.detail}`, toolId: null }
  }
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
