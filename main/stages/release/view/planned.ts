// What each step of a release is going to do, in one line.

import { plural } from '../../../../common/amounts'
import type { DeployRoute, DeployStepKey } from '../../../deploy/records'
import { containerName, portPair } from '../../../deploy/steps/names'
import { DNS_TARGET } from '../../../deploy/vercel/domains'
import { missingText } from '../../common/deploying/lacks'
import { masker, secretsOfCommand } from '../../common/deploying/setup/secrets'
import type { Stage10Memory } from '../memory'
import { lacksNow } from '../preflight/as-tested'
import { vercelProject } from '../record/releasable'
import { liveVersion, nameOf } from '../record/versions'
import type { ProductionConfig } from '../records'
import { variablesFor } from '../setup/for-steps'
import { stopsFirst } from './labels'

type Words = Partial<Record<DeployStepKey, (record: Stage10Memory) => string | null>>

/** For lines that tell of the address: without one there is nothing to tell. */
const withConfig =
  (words: (config: ProductionConfig, record: Stage10Memory) => string) =>
  (record: Stage10Memory): string | null =>
    record.config && words(record.config, record)

const has = ({ stage }: Stage10Memory, tool: string): boolean => stage.tools.includes(tool)

const requests = ({ smokePaths }: ProductionConfig): string => `GET ${smokePaths.join(' and ')}`

const ON_HOST: Words = {
  build_image: ({ image, host }) => image && `${image.name}${host ? ` on ${host.host}` : ''}`,
  // People who look over the user's shoulder must not see the command's password.
  push: ({ config }) =>
    config?.migrationCommand
      ? `${masker(secretsOfCommand(config.migrationCommand))(config.migrationCommand)} inside a one-off container`
      : 'No migration command in the production setup: skipped',
  start_container(record) {
    const { project, config, image } = record
    if (!image) return null
    const missing = missingText(lacksNow(record)?.missing ?? [])
    const without = missing && ` · without ${missing}`
    const name = `${containerName(project, 'production', image.version)}${without}`
    if (config?.ports.length) {
      const ports = config.ports.map(({ container, host }) => `${container}→${host}`).join(', ')
      return `${name} · ${ports} · the live version stops first · wait until healthy`
    }
    const [first, second] = config?.autoHostPorts ?? portPair(project.id, 'production')
    const stops = stopsFirst(record) ? ' · the live version stops first' : ''
    return `${name} · port ${first} or ${second}${stops} · wait until healthy`
  },
  configure_proxy: withConfig(({ hostname }, record) => {
    const [newest] = record.deployments
    // A version that is left for an earlier one is stopped at once.
    const isBack = newest?.result === 'in_progress' && newest.rollbackTargetDeploymentId !== null
    const live = isBack || stopsFirst(record) ? null : liveVersion(record)
    const runsOn = live ? ` · ${nameOf(record, live)} runs on for 1 h, with its background jobs` : ''
    return `${hostname} → the new container, only once it’s healthy${runsOn}`
  }),
  create_dns: withConfig(
    ({ hostname, dnsTarget, proxied }) => `${hostname} → ${dnsTarget}${proxied ? ' · proxied' : ''}`,
  ),
  smoke_test: withConfig(config => `${requests(config)} on ${config.hostname} · the home page in a browser`),
}

const ON_VERCEL: Words = {
  vercel_project(record) {
    const count = Object.keys(variablesFor(record, 'vercel').env).length
    const project = vercelProject(record, record.image?.name)
    return `${project} · ${plural(count, 'production variable')} (the test environment’s)`
  },
  vercel_deploy: ({ image }) =>
    image?.commit
      ? `Commit ${image.commit.slice(0, 7)} built for production · serves nothing until it answers`
      : null,
  create_dns: withConfig(({ hostname }, record) =>
    has(record, 'cloudflare')
      ? `CNAME ${hostname} → ${DNS_TARGET} · DNS only`
      : `${hostname} → ${DNS_TARGET} is up to your DNS (Cloudflare isn’t on this stage)`,
  ),
  vercel_domain: withConfig(({ hostname }) => `${hostname} → the new deployment, only once it answers`),
  smoke_test: withConfig((config, record) => {
    const browser = has(record, 'playwright') ? ' · the home page in a browser' : ''
    return `${requests(config)} on ${config.hostname}${browser}`
  }),
}

const workflowOf = ({ testSetup }: Stage10Memory): string =>
  testSetup?.githubActions?.workflow ?? 'the deploy workflow'

const ON_ACTIONS: Words = {
  github_actions_workflow: withConfig((_config, record) => workflowOf(record)),
  github_actions_run: withConfig(
    (_config, record) => `Run ${workflowOf(record)} on the commit that passed the test environment`,
  ),
  create_dns: withConfig(({ hostname }, record) =>
    has(record, 'cloudflare')
      ? `CNAME ${hostname} → the workflow’s URL`
      : `${hostname} is up to your DNS (Cloudflare isn’t on this stage)`,
  ),
  smoke_test: withConfig(config => `${requests(config)} expect 200`),
}

const WORDS: Record<DeployRoute, Words> = { docker: ON_HOST, vercel: ON_VERCEL, github_actions: ON_ACTIONS }

export const plannedDetail = (record: Stage10Memory, key: DeployStepKey, route: DeployRoute): string | null =>
  WORDS[route][key]?.(record) ?? null
