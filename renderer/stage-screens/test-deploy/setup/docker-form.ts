/** The form for the setup of the test host: how it begins, which fields change together, and what is saved of it. */
import { SETUP_TEXTS, type SetupText } from '../../../../common/deploy-setup'
import type { SetupInput } from '../../../../main/stages/common/deploying/setup/records'
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import { pathsOf } from '../../common/deploy/fields'
import {
  type ExtraHostRow,
  extraHostRows,
  extraHostValues,
  type PortRow,
  portRows,
  portValues,
} from '../../common/deploy/rows'
import { type VariablesEdit, variablesEdit, variablesInput } from '../../common/deploy/variables'

export interface DockerForm extends VariablesEdit, Record<SetupText, string> {
  /**
   * True: the services of a compose file run, and one of them is public. False: a single container does. Null: nobody has chosen yet, and
   * the first deployment decides by what the repository has.
   */
  isCompose: boolean | null
  hostname: string
  composeFile: string
  service: string
  /** At least one. The first is the port that the application itself listens on. */
  ports: PortRow[]
  smokePaths: string
  proxied: boolean
  buildsOnHost: boolean
  extraHosts: ExtraHostRow[]
}

type SetupState = Pick<Stage08View, 'config' | 'facts'>

const DEFAULT_PORT = 3000

/** A record with a value for each field of the setup that is one line of text. */
const textFields = <T>(getValue: (name: SetupText) => T) =>
  Object.fromEntries(SETUP_TEXTS.map(name => [name, getValue(name)])) as Record<SetupText, T>

/** The form before the user changes it: the saved setup, or for a first one, what was found out about the project. */
export function dockerForm({ config, facts }: SetupState): DockerForm {
  const isCompose = isComposeAtFirst({ config, facts })
  const service = config?.composeService ?? facts.compose?.suggested ?? ''
  const portOfService = !config && isCompose ? servicePort(facts, service) : undefined
  const container = portOfService || (config?.containerPort ?? facts.exposedPort ?? DEFAULT_PORT)
  return {
    isCompose,
    service,
    composeFile: config?.composeFile ?? '',
    hostname: config?.hostname || (facts.suggestedHostname ?? ''),
    ports: config?.ports.length ? portRows(config.ports) : [{ container: String(container), host: '' }],
    smokePaths: config?.smokePaths.join(' ') || '/',
    ...textFields(name => config?.[name] ?? ''),
    // Off while Cloudflare isn't connected: nobody would serve the HTTPS address that the product would get.
    proxied: config?.proxied ?? facts.cloudflare,
    buildsOnHost: config?.buildOn !== 'local',
    extraHosts: extraHostRows(config?.extraHosts),
    ...variablesEdit(config?.envKeys, facts.envExample),
  }
}

/**
 * Whether the services of a compose file run, as the saved setup says. For a first setup, they do if at least one of them is built from
 * the repository. Null: the setup doesn't say, or no compose file could be read.
 */
function isComposeAtFirst({ config, facts: { compose } }: SetupState): boolean | null {
  if (config?.composeFile !== undefined) return config.composeFile !== null
  if (config || compose === null || compose.error) return null
  return compose.services.some(({ build }) => build)
}

// ── Fields that change together ──────────────────────────────────────────────────────────────────────────────────

type Facts = SetupState['facts']

/** The first port that the compose file gives the service, as it is inside its container. */
export const servicePort = ({ compose }: Facts, name: string): number | undefined =>
  compose?.services.find(service => service.name === name)?.ports[0]

/** The file that is typed. Without one, the file that was found in the repository. */
export const composeFileOf = ({ composeFile }: DockerForm, { compose }: Facts): string =>
  composeFile.trim() || (compose?.file ?? '')

/** The services to choose from. None when the user has typed another file than the one that was read. */
export const servicesOf = (form: DockerForm, facts: Facts) =>
  facts.compose && composeFileOf(form, facts) === facts.compose.file ? facts.compose.services : []

/** Makes a service the public one. The application's port becomes the one that the service listens on. */
export const pickService = ({ ports }: DockerForm, facts: Facts, service: string): Partial<DockerForm> => ({
  isCompose: true,
  service,
  ports: withAppPort(ports, servicePort(facts, service.trim())),
})

/** Has a single container run, built from the Dockerfile. */
export function pickDockerfile({ ports }: DockerForm, { config, facts }: SetupState): Partial<DockerForm> {
  // The saved port belongs to the Dockerfile only if no compose file was saved with it.
  const savedPort = config && !config.composeFile ? config.containerPort : null
  return { isCompose: false, ports: withAppPort(ports, savedPort ?? facts.exposedPort ?? DEFAULT_PORT) }
}

/** Sets the application's port in the first row. An undefined `container` leaves it as it is. */
function withAppPort([firstRow, ...otherRows]: PortRow[], container: number | undefined): PortRow[] {
  const appRow = firstRow ?? { host: '', container: '' }
  return [container ? { ...appRow, container: String(container) } : appRow, ...otherRows]
}

// ── What is saved ────────────────────────────────────────────────────────────────────────────────────────────────

/** Null while a required field is empty. */
export function dockerInput(form: DockerForm, facts: Facts): SetupInput | null {
  const { isCompose } = form
  const file = composeFileOf(form, facts)
  const service = form.service.trim()
  const container = form.ports[0]?.container
  if (!form.hostname.trim() || !container) return null
  if (isCompose && !(file && service)) return null
  return {
    hostname: form.hostname,
    containerPort: Number(container),
    ports: portValues(form.ports),
    smokePaths: pathsOf(form.smokePaths),
    ...textFields(name => form[name].trim() || null),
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
