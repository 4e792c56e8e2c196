// Writes one line for each step that isn't done yet, on what it is going to do.

import { isIP } from 'node:net'
import { plural } from '../../../../common/amounts'
import { hostLabel } from '../../../connectors/ssh/host'
import type { Deployment, DeployRoute, DeployStepKey } from '../../../deploy/records'
import { imageName, slugOf } from '../../../deploy/steps/names'
import type { DeployPlan } from '../../../deploy/steps/records'
import { DNS_TARGET } from '../../../deploy/vercel/domains'
import type { Stage08Memory } from '../memory'
import { planOf } from '../record/fold'
import { liveDeployment, versionOf } from '../record/versions'
import { firstLabel } from './words'

interface PlannedFacts {
  record: Stage08Memory
  /** The newest deployment's plan, with what its steps have found out so far. Null: no deployment has made one. */
  plan: DeployPlan | null
  version: string
  /** The test address. Empty: none is set up. */
  hostname: string
}

type StepTexts = Partial<Record<DeployStepKey, (facts: PlannedFacts) => string>>

const smokeTestText = ({ record }: PlannedFacts): string =>
  `GET ${(record.setup?.smokePaths ?? ['/']).join(' and ')} expect 200`

const hasCloudflare = ({ record }: PlannedFacts): boolean => record.stage.tools.includes('cloudflare')

const hostOf = ({ record, plan }: PlannedFacts): string =>
  plan?.host ?? (record.host ? hostLabel(record.host) : 'the test host')

/** The type of the DNS record that leads to an IP address or to another name. */
function recordTypeFor(target: string): 'A' | 'AAAA' | 'CNAME' {
  const ipVersion = isIP(target)
  if (ipVersion === 4) return 'A'
  return ipVersion === 6 ? 'AAAA' : 'CNAME'
}

const ON_HOST: StepTexts = {
  build_image({ record, plan, version }) {
    const platform = plan?.platform ?? 'linux/amd64'
    const compose = plan?.compose ?? record.setup?.compose
    // The commit is only known once the newest one is fetched. Until then, the version is "—".
    const tag = version === '—' ? '' : `:${version}`
    const image = plan?.image ?? `${imageName(record.project)}${tag}`
    if (!compose) return `${image} · ${platform}`
    const images = plan?.compose?.images.length
    return ['docker compose build', compose.file, images && plural(images, 'image'), platform]
      .filter(Boolean)
      .join(' · ')
  },
  push(facts) {
    const images = facts.plan?.compose?.images.length ?? 1
    const host = hostOf(facts)
    // The host builds the image itself, unless the setup has this computer do it.
    if (facts.record.setup?.buildOn !== 'local') return `Built on ${host}: nothing to send`
    const count = images > 1 ? ` (${plural(images, 'image')})` : ''
    return `docker save${count} | ssh ${host} docker load`
  },
  start_container(facts) {
    const { record, plan } = facts
    const { ports = [], containerPort, compose } = record.setup ?? {}
    const pairs = ports.map(({ host, container }) => `${host} → ${container}`).join(', ')
    const automaticPair = `${plan?.hostPort ?? 'auto'} → ${plan?.containerPort ?? containerPort ?? '?'}`
    if (compose) {
      const stack = plan?.compose?.stack.length ? ` · with ${plan.compose.stack.join(', ')}` : ''
      return `${hostOf(facts)} · ${compose.service} on ${pairs || automaticPair}${stack}`
    }
    const replaces = liveDeployment(record) ? ' · replaces the live version' : ''
    return pairs ? `${hostOf(facts)} · ports ${pairs}${replaces}` : `${hostOf(facts)} · port ${automaticPair}`
  },
  configure_proxy({ record, plan, hostname }) {
    const target = plan?.forwardHost ?? record.setup?.forwardHost ?? record.host?.host ?? 'the test host'
    return plan?.hostPort ? `${hostname} → ${target}:${plan.hostPort}` : `${hostname} → ${target}`
  },
  create_dns({ record, hostname }) {
    const target = record.setup?.dnsTarget ?? record.facts.proxyManager?.host ?? 'the proxy'
    if (!record.facts.cloudflare) return `${hostname} → ${target} (Cloudflare isn’t connected)`
    return `${recordTypeFor(target)} ${firstLabel(hostname)} → ${target}${record.setup?.proxied ? ' · proxied' : ''}`
  },
  smoke_test: smokeTestText,
}

const ON_VERCEL: StepTexts = {
  vercel_project({ record, plan }) {
    const team = plan?.vercel?.team || 'Vercel'
    const project = plan?.vercel?.project ?? record.setup?.vercel?.project ?? slugOf(record.project)
    return `${team} · ${project} · ${plural(Object.keys(record.setup?.env ?? {}).length, 'preview variable')}`
  },
  vercel_deploy: ({ plan }) =>
    plan?.vercel?.url
      ? `https://${plan.vercel.url}`
      : 'Upload the commit’s files · build a preview deployment',
  create_dns(facts) {
    const { hostname } = facts
    if (!hostname) return 'No test address set up: nothing to point'
    return hasCloudflare(facts)
      ? `CNAME ${firstLabel(hostname)} → ${DNS_TARGET}`
      : `${hostname} → ${DNS_TARGET} (Cloudflare isn’t on this stage)`
  },
  vercel_domain: ({ hostname }) =>
    hostname ? `${hostname} → this deployment` : 'No test address: the Vercel URL is the test URL',
  smoke_test: smokeTestText,
}

const workflowOf = ({ record, plan }: PlannedFacts): string | null =>
  plan?.githubActions?.workflow ??
  record.setup?.githubActions?.workflow ??
  record.facts.githubActions?.suggested ??
  null

const ON_ACTIONS: StepTexts = {
  github_actions_workflow: facts => workflowOf(facts) ?? 'the deploy workflow',
  github_actions_run: facts =>
    facts.plan?.githubActions?.runUrl ?? `Run ${workflowOf(facts) ?? 'the deploy workflow'} on this commit`,
  create_dns(facts) {
    const { hostname } = facts
    if (!hostname) return 'No test address set up: nothing to point'
    return hasCloudflare(facts)
      ? `CNAME ${firstLabel(hostname)} → the workflow’s URL`
      : `${hostname} is up to your DNS (Cloudflare isn’t on this stage)`
  },
  smoke_test: smokeTestText,
}

const WORDS: Record<DeployRoute, StepTexts> = {
  docker: ON_HOST,
  vercel: ON_VERCEL,
  github_actions: ON_ACTIONS,
}

export function plannedDetail(
  record: Stage08Memory,
  deployment: Deployment | null,
  route: DeployRoute,
): (key: DeployStepKey) => string | null {
  const plan = planOf(record)
  // Without a setup, neither the address nor the host is known.
  if (route === 'docker' && !plan && !record.setup) return () => null
  const version = plan?.version ?? (deployment ? versionOf(record, deployment) : 'latest')
  const facts: PlannedFacts = {
    record,
    plan,
    version,
    hostname: record.setup?.hostname ?? plan?.hostname ?? '',
  }
  return key => WORDS[route][key]?.(facts) ?? null
}
