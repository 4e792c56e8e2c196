// Says in one line what each step of a release is going to do.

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

/** The lines of a route. Null: there is nothing to say yet. */
type Words = Partial<Record<DeployStepKey, (record: Stage10Memory) => string | null>>

/** For lines that need the setup. Without one, they are null. */
const withConfig =
  (words: (config: ProductionConfig, record: Stage10Memory) => string) =>
  (record: Stage10Memory): string | null =>
    record.config && words(record.config, record)

/**
 * Asks the tool list of the stage. The Vercel and GitHub Actions lines depend on it for DNS, and
 * the Vercel one also for the browser check; the lines for the user's own host don't ask.
 */
const hasTool = ({ stage }: Stage10Memory, tool: string): boolean => stage.tools.includes(tool)

/**
 * Joins the paths of the setup into one request text: `/` and `/health` become "GET / and
 * /health".
 */
const requestsText = ({ smokePaths }: ProductionConfig): string => `GET ${smokePaths.join(' and ')}`

/**
 * `push` and `start_container` do without `withConfig`, because they have words even when there is
 * no setup yet. The other lines that read the setup are null until then.
 */
const ON_HOST: Words = {
  build_image({ image, host }) {
    // The line is built around the image's name, so without an image there is nothing to say. A
    // missing host only shortens it.
    if (!image) return null
    return host ? `${image.name} on ${host.host}` : image.name
  },
  // In a release, the step with this key runs the migrations. The command is masked, since it may have a password in it and others may see the screen.
  push: ({ config }) =>
    config?.migrationCommand
      ? `${masker(secretsOfCommand(config.migrationCommand))(config.migrationCommand)} inside a one-off container`
      : 'No migration command in the production setup: skipped',
  start_container(record) {
    const { project, config, image } = record
    if (!image) return null
    const missing = missingText(lacksNow(record)?.missing ?? [])
    const withoutNote = missing && ` · without ${missing}`
    const name = `${containerName(project, 'production', image.version)}${withoutNote}`
    // A host port can't be held by two containers at once, so the live one has to stop first.
    // Container port 3000 on host port 80 reads "3000→80". This returns before the port pair
    // below, which is only for setups without fixed ports.
    if (config?.ports.length) {
      const ports = config.ports.map(({ container, host }) => `${container}→${host}`).join(', ')
      return `${name} · ${ports} · the live version stops first · wait until healthy`
    }
    // The live version has one of the two ports, so the new one gets the other.
    const [first, second] = config?.autoHostPorts ?? portPair(project.id, 'production')
    // Fixed ports have returned above, so here `stopsFirst` can only answer for the data.
    const stops = stopsFirst(record) ? ' · the live version stops first' : ''
    return `${name} · port ${first} or ${second}${stops} · wait until healthy`
  },
  configure_proxy: withConfig(({ hostname }, record) => {
    const [newest] = record.deployments
    // After a rollback, the version that was left is stopped at once.
    const isRollback = newest?.result === 'in_progress' && newest.rollbackTargetDeploymentId !== null
    // Null drops the note about the old version running on: one that was stopped before the start
    // can't do that.
    const live = isRollback || stopsFirst(record) ? null : liveVersion(record)
    const runsOn = live ? ` · ${nameOf(record, live)} runs on for 1 h, with its background jobs` : ''
    return `${hostname} → the new container, only once it’s healthy${runsOn}`
  }),
  create_dns: withConfig(
    ({ hostname, dnsTarget, proxied }) => `${hostname} → ${dnsTarget}${proxied ? ' · proxied' : ''}`,
  ),
  smoke_test: withConfig(
    config => `${requestsText(config)} on ${config.hostname} · the home page in a browser`,
  ),
}

const ON_VERCEL: Words = {
  vercel_project(record) {
    // Only the number of variables goes into the line, so no value of theirs reaches the screen.
    const count = Object.keys(variablesFor(record, 'vercel').env).length
    const project = vercelProject(record, record.image?.name)
    return `${project} · ${plural(count, 'production variable')} (the test environment’s)`
  },
  // Seven characters of the commit are shown: "a1b2c3d4e5" becomes "a1b2c3d". Without a commit the
  // line stays empty.
  vercel_deploy: ({ image }) =>
    image?.commit
      ? `Commit ${image.commit.slice(0, 7)} built for production · serves nothing until it answers`
      : null,
  create_dns: withConfig(({ hostname }, record) =>
    hasTool(record, 'cloudflare')
      ? `CNAME ${hostname} → ${DNS_TARGET} · DNS only`
      : `${hostname} → ${DNS_TARGET} is up to your DNS (Cloudflare isn’t on this stage)`,
  ),
  vercel_domain: withConfig(({ hostname }) => `${hostname} → the new deployment, only once it answers`),
  smoke_test: withConfig((config, record) => {
    const browser = hasTool(record, 'playwright') ? ' · the home page in a browser' : ''
    return `${requestsText(config)} on ${config.hostname}${browser}`
  }),
}

/**
 * The name comes from the setup of the test environment, not from production's. The fallback keeps
 * the sentences readable while there is none.
 */
const workflowOf = ({ testSetup }: Stage10Memory): string =>
  testSetup?.githubActions?.workflow ?? 'the deploy workflow'

/**
 * The first two lines don't use the setup, but `withConfig` keeps them null until production has
 * one, like the rest of this route.
 */
const ON_ACTIONS: Words = {
  github_actions_workflow: withConfig((_config, record) => workflowOf(record)),
  github_actions_run: withConfig(
    (_config, record) => `Run ${workflowOf(record)} on the commit that passed the test environment`,
  ),
  create_dns: withConfig(({ hostname }, record) =>
    hasTool(record, 'cloudflare')
      ? `CNAME ${hostname} → the workflow’s URL`
      : `${hostname} is up to your DNS (Cloudflare isn’t on this stage)`,
  ),
  smoke_test: withConfig(config => `${requestsText(config)} expect 200`),
}

/**
 * A new route has to get an entry here to compile. A step without words in its route does compile,
 * and shows no detail.
 */
const WORDS: Record<DeployRoute, Words> = { docker: ON_HOST, vercel: ON_VERCEL, github_actions: ON_ACTIONS }

/**
 * Null when the route has no words for the step, or when its words have nothing to say yet.
 * `stepsOf` prefers the detail of the step's last event, if that event has the step's present
 * status, and falls back to this line.
 */
export const plannedDetail = (record: Stage10Memory, key: DeployStepKey, route: DeployRoute): string | null =>
  WORDS[route][key]?.(record) ?? null
