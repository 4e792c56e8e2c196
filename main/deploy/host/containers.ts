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
  /** The host's port that it was started on. */
  port: number | null
  /** A digest of the setup that the container was started with. Empty: a rollback has started it on a computer without the setup. */
  mark: string
  /** When its deployment was created, as "2026-01-31T14:03:59.000Z" */
  since: string
  /** The image's name, or its id when that name belongs to another image by now. */
  image: string
  /** The id of its project. */
  project: string
  /** It belongs to the project and environment that was asked for. */
  isOwn: boolean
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

/** For whoever looks around without a deployment. */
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

/** The containers that this application has started on the host, for any project. */
export async function allContainers(context: HostContext): Promise<HostContainer[]> {
  const { code, stdout, stderr } = await onHost(context, LIST_CONTAINERS, { echo: false })
  if (code === 0) return readContainers(context, stdout)
  const why = tail(stderr, 1) || `exit ${code}`
  throw new StepError(`docker ps failed on ${context.plan.host}: ${why}`)
}

/** Reads what `LIST_CONTAINERS` prints. */
export const readContainers = (
  context: Pick<HostContext, 'project' | 'environment'>,
  output: string,
): HostContainer[] =>
  output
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
      const isOwn = project === context.project.id && environment === context.environment
      return {
        name,
        running: state === 'running' || state === 'restarting',
        image,
        version,
        port: Number(port) || null,
        mark,
        since,
        project,
        isOwn,
      }
    })

/** The containers of the environment. */
export const listContainers = async (context: HostContext): Promise<HostContainer[]> =>
  (await allContainers(context)).filter(({ isOwn }) => isOwn)

/** Whether a later deployment has started the container. The later one wins, so what it has started is left alone. */
export const isNewer = ({ since }: HostContainer, { deployment }: Pick<StepContext, 'deployment'>): boolean =>
  since > deployment.createdAt

/** The failure of a deployment that has found a newer one at work. */
export const overtaken = ({ plan }: StepContext) =>
  new StepError(`A newer deployment is starting on ${plan.host}.`, [
    'Somebody else deployed after this one, and the newest deployment wins.',
  ])

/** Whether a newer deployment has a version running on one of these ports. */
export const isOvertaken = async (context: StepContext, ...ports: number[]): Promise<boolean> =>
  isOvertakenIn(await listContainers(context), context, ...ports)

/** Answers the question of `isOvertaken` for containers that have been listed already. */
export const isOvertakenIn = (
  containers: readonly HostContainer[],
  deployment: Pick<StepContext, 'deployment'>,
  ...ports: number[]
): boolean =>
  containers.some(
    one => one.running && one.port !== null && ports.includes(one.port) && isNewer(one, deployment),
  )

/**
 * Removes a container, and its image and files when no other container of the version needs them. What can't be removed stays.
 */
export async function removeContainer(
  context: StepContext,
  { name, version }: Pick<HostContainer, 'name' | 'version'>,
): Promise<void> {
  const { project, environment, plan } = context
  const labels = [`plovin.project=${project.id}`, `plovin.version=${version}`]
  const ofVersion = labels.map(label => `--filter ${shellQuoted(`label=${label}`)}`).join(' ')
  const removals = [`docker image rm ${shellQuoted(`${imageName(project)}:${version}`)}`]
  // The version names a folder, and so must be more than dots.
  if (/^[\w.-]*[\w-][\w.-]*$/.test(version)) {
    const stack = plan.compose?.project ?? stackName(project, environment)
    removals.push(
      `rm -rf "$HOME"/.plovin/${shellQuoted(stack)}/versions/${shellQuoted(version)}`,
      // Images are removed by their names: by its id, an image would also lose the name under which it is released.
      `docker image ls ${ofVersion} --format '{{.Repository}}:{{.Tag}}' | grep -v -e '${PASSED}$' -e '<none>' | xargs docker image rm`,
    )
  }
  const script = `docker rm -f ${shellQuoted(name)}
rm -f "$HOME"/.plovin/${shellQuoted(`${name}.env`)} "$HOME"/.plovin/${shellQuoted(`${name}.env.sh`)}
if [ -z "$(docker ps -aq ${ofVersion})" ]; then ${removals.join('; ')}; fi`
  await onHost(context, `{ ${script}\n} >/dev/null 2>&1 || true`, { echo: false })
}
