// The containers of a project's environment, as the host has them.

import { hostLabel } from '../../connectors/ssh/host'
import { getShellEnv, shellQuoted } from '../../core/process'
import { StepError } from '../steps/errors'
import { imageName, stackName } from '../steps/names'
import type { StepContext } from '../steps/records'
import { tail } from '../steps/text'
import { onHost } from './on-host'
import { PASSED } from './passed'

export interface HostContainer {
  name: string
  running: boolean
  version: string
  /** The one that it was started on. */
  port: number | null
  /** A digest of the setup that the container was started with; empty on old ones. */
  mark: string
  /** When its deployment was created; empty on old ones. */
  since: string
  /** The image's name, or its id when that name belongs to another image by now. */
  image: string
  /** The id of its project. */
  project: string
  /** Whether it belongs to this project and environment. */
  own: boolean
}

const LABELS = ['project', 'environment', 'version', 'port', 'config', 'since']
const FORMAT = [
  '{{.Names}}',
  '{{.State}}',
  '{{.Image}}',
  ...LABELS.map(name => `{{.Label "plovin.${name}"}}`),
]

/** What it takes to look around on a host. */
export type HostContext = Pick<StepContext, 'environment' | 'host' | 'env' | 'signal' | 'add'> & {
  project: Pick<StepContext['project'], 'id'>
  plan: Pick<StepContext['plan'], 'host'>
}

/** For whoever looks around without deploying. */
export const hostContext = async (
  environment: HostContext['environment'],
  { project, host }: Pick<HostContext, 'project' | 'host'>,
  signal = new AbortController().signal,
): Promise<HostContext> => ({
  project,
  environment,
  host,
  env: await getShellEnv(),
  signal,
  add: () => {},
  plan: { host: host ? hostLabel(host) : '' },
})

/** Prints what `readContainers` reads. */
export const LIST_CONTAINERS = `docker ps -a --filter label=plovin.project --format ${shellQuoted(FORMAT.join('|'))}`

/** Those that this application has started on the host, for any project. */
export async function allContainers(context: HostContext): Promise<HostContainer[]> {
  const { code, stdout, stderr } = await onHost(context, LIST_CONTAINERS, { echo: false })
  if (code === 0) return readContainers(context, stdout)
  const why = tail(stderr, 1) || `exit ${code}`
  throw new StepError(`docker ps failed on ${context.plan.host}: ${why}`)
}

export const readContainers = (
  context: Pick<HostContext, 'project' | 'environment'>,
  listed: string,
): HostContainer[] =>
  listed
    .split('\n')
    .filter(Boolean)
    .map(line => {
      const [
        name = '',
        state,
        image = '',
        project = '',
        environment,
        version = '',
        port,
        mark = '',
        since = '',
      ] = line.split('|')
      const own = project === context.project.id && environment === context.environment
      return {
        name,
        running: state === 'running' || state === 'restarting',
        image,
        version,
        port: Number(port) || null,
        mark,
        since,
        project,
        own,
      }
    })

/** Those of the environment. */
export const listContainers = async (context: HostContext): Promise<HostContainer[]> =>
  (await allContainers(context)).filter(({ own }) => own)

/** The later deployment wins: what it has started is left alone. */
export const isNewer = ({ since }: HostContainer, { deployment }: Pick<StepContext, 'deployment'>): boolean =>
  since > deployment.createdAt

/** For a deployment that comes after a newer one. */
export const overtaken = ({ plan }: StepContext) =>
  new StepError(`A newer deployment is starting on ${plan.host}.`, [
    'Somebody else deployed after this one, and the newest deployment wins.',
  ])

/** Whether they have a version running on one of these ports. */
export const isOvertaken = async (context: StepContext, ...ports: number[]): Promise<boolean> =>
  isTaken(await listContainers(context), context, ...ports)

/** The same, of containers that have been listed. */
export const isTaken = (
  containers: readonly HostContainer[],
  deployment: Pick<StepContext, 'deployment'>,
  ...ports: number[]
): boolean =>
  containers.some(
    one => one.running && one.port !== null && ports.includes(one.port) && isNewer(one, deployment),
  )

/** With everything that only this version needed. What can't be removed stays. */
export async function removeContainer(
  context: StepContext,
  { name, version }: Pick<HostContainer, 'name' | 'version'>,
): Promise<void> {
  const { project, environment, plan } = context
  const labels = [`plovin.project=${project.id}`, `plovin.version=${version}`]
  const ofVersion = labels.map(label => `--filter ${shellQuoted(`label=${label}`)}`).join(' ')
  const rest = [`docker image rm ${shellQuoted(`${imageName(project)}:${version}`)}`]
  if (/^[\w.-]*[\w-][\w.-]*$/.test(version)) {
    const stack = plan.compose?.project ?? stackName(project, environment)
    rest.push(
      `rm -rf "$HOME"/.plovin/${shellQuoted(stack)}/versions/${shellQuoted(version)}`,
      // By their names: by its id, an image would lose the name that it is released by too.
      `docker image ls ${ofVersion} --format '{{.Repository}}:{{.Tag}}' | grep -v -e '${PASSED}$' -e '<none>' | xargs docker image rm`,
    )
  }
  const script = `docker rm -f ${shellQuoted(name)}
rm -f "$HOME"/.plovin/${shellQuoted(`${name}.env`)} "$HOME"/.plovin/${shellQuoted(`${name}.env.sh`)}
if [ -z "$(docker ps -aq ${ofVersion})" ]; then ${rest.join('; ')}; fi`
  await onHost(context, `{ ${script}\n} >/dev/null 2>&1 || true`, { echo: false })
}
