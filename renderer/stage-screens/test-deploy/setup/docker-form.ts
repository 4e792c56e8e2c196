/** The setup of a container on a host of one’s own as it is typed and picked, and what is saved of it. */

import { SETUP_TEXTS, type SetupText } from '../../../../common/deploy-setup'
import type { SetupInput } from '../../../../main/stages/common/deploying/setup/records'
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import {
  type ExtraHostRow,
  extraHostRows,
  extraHostValues,
  type PortRow,
  portRows,
  portValues,
} from '../../common/deploy/rows'
import { pathsOf } from '../../common/deploy/text-entry'
import { type VariablesEdit, variablesEdit, variablesInput } from '../../common/deploy/variables'

export interface DockerForm extends VariablesEdit, Record<SetupText, string> {
  /** Several services run, and one of them is public. Null: nobody has said so, and the first deployment looks into the repository. */
  isCompose: boolean | null
  hostname: string
  composeFile: string
  service: string
  /** At least one: the application’s own. */
  ports: PortRow[]
  smokePaths: string
  proxied: boolean
  buildsOnHost: boolean
  extraHosts: ExtraHostRow[]
}

type Known = Pick<Stage08View, 'config' | 'facts'>

const DEFAULT_PORT = 3000

const texts = <T>(made: (name: SetupText) => T) =>
  Object.fromEntries(SETUP_TEXTS.map(name => [name, made(name)])) as Record<SetupText, T>

export function dockerForm({ config, facts }: Known): DockerForm {
  const { compose } = facts
  const isRead = !config && compose !== null && !compose.error
  const suggested = isRead ? compose.services.some(({ build }) => build) : null
  const isCompose = config?.composeFile === undefined ? suggested : config.composeFile !== null
  const service = config?.composeService ?? compose?.suggested ?? ''
  const container =
    (!config && isCompose && servicePort(facts, service)) ||
    (config?.containerPort ?? facts.exposedPort ?? DEFAULT_PORT)
  return {
    isCompose,
    service,
    composeFile: config?.composeFile ?? '',
    hostname: config?.hostname || (facts.suggestedHostname ?? ''),
    ports: config?.ports.length ? portRows(config.ports) : [{ container: String(container), host: '' }],
    smokePaths: config?.smokePaths.join(' ') || '/',
    ...texts(name => config?.[name] ?? ''),
    // Without it, the product would get an address over HTTPS that nobody serves.
    proxied: config?.proxied ?? facts.cloudflare,
    buildsOnHost: config?.buildOn !== 'local',
    extraHosts: extraHostRows(config?.extraHosts),
    ...variablesEdit(config?.envKeys, facts.envExample),
  }
}

// ── What goes together ───────────────────────────────────────────────────────────────────────────────────────────

type Facts = Known['facts']

/** Inside its container. */
export const servicePort = ({ compose }: Facts, name: string): number | undefined =>
  compose?.services.find(service => service.name === name)?.ports[0]

export const composeFileOf = ({ composeFile }: DockerForm, { compose }: Facts): string =>
  composeFile.trim() || (compose?.file ?? '')

/** Those to choose from: of another file than the one that was read, nobody knows them. */
export const servicesOf = (form: DockerForm, facts: Facts) =>
  facts.compose && composeFileOf(form, facts) === facts.compose.file ? facts.compose.services : []

/** With the port that it listens on. */
export const pickService = ({ ports }: DockerForm, facts: Facts, service: string): Partial<DockerForm> => ({
  isCompose: true,
  service,
  ports: withOwnPort(ports, servicePort(facts, service.trim())),
})

export function pickDockerfile({ ports }: DockerForm, { config, facts }: Known): Partial<DockerForm> {
  const stored = config && !config.composeFile ? config.containerPort : null
  return { isCompose: false, ports: withOwnPort(ports, stored ?? facts.exposedPort ?? DEFAULT_PORT) }
}

const withOwnPort = ([first, ...others]: PortRow[], container: number | undefined): PortRow[] => [
  { host: '', container: '', ...first, ...(container && { container: String(container) }) },
  ...others,
]

// ── What is saved ────────────────────────────────────────────────────────────────────────────────────────────────

/** Null while something is missing. */
export function dockerInput(form: DockerForm, facts: Facts): SetupInput | null {
  const { isCompose } = form
  const file = composeFileOf(form, facts)
  const service = form.service.trim()
  const container = form.ports[0]?.container
  if (!form.hostname.trim() || !container || (isCompose && !(file && service))) return null
  return {
    hostname: form.hostname,
    containerPort: Number(container),
    ports: portValues(form.ports),
    smokePaths: pathsOf(form.smokePaths),
    ...texts(name => form[name].trim() || null),
    ...(isCompose !== null && {
      composeFile: isCompose ? file : null,
      composeService: isCompose ? service : null,
    }),
    proxied: form.proxied,
    buildOn: form.buildsOnHost ? 'host' : 'local',
    extraHosts: extraHostValues(form.extraHosts),
    ...variablesInput(form),
  }
}
