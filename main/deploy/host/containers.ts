// The containers of a project's environment, as the host has them.

import { shellQuoted } from '../../core/process'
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
  /** Of the setup that it was started with; empty on old ones. */
  mark: string
  /** When its deployment was created; empty on old ones. */
  since: string
}

const LABELS = ['version', 'port', 'config', 'since'].map(name => `{{.Label "plovin.${name}"}}`)
const FORMAT = ['{{.Names}}', '{{.State}}', ...LABELS].join('|')

const labelFilters = ({ project, environment }: Pick<StepContext, 'project' | 'environment'>) =>
  [`plovin.project=${project.id}`, `plovin.environment=${environment}`]
    .map(label => `--filter ${shellQuoted(`label=${label}`)}`)
    .join(' ')

export async function listContainers(context: StepContext): Promise<HostContainer[]> {
  const command = `docker ps -a ${labelFilters(context)} --format ${shellQuoted(FORMAT)}`
  const { code, stdout, stderr } = await onHost(context, command, { echo: false })
  if (code !== 0) {
    const why = tail(stderr, 1) || `exit ${code}`
    throw new StepError(`docker ps failed on ${context.plan.host}: ${why}`)
  }
  return stdout
    .split('\n')
    .filter(Boolean)
    .map(line => {
      const [name = '', state, version = '', port, mark = '', since = ''] = line.split('|')
      return { name, running: state === 'running', version, port: Number(port) || null, mark, since }
    })
}

/** Whoever deployed later wins: what they have started is left alone. */
export const isNewer = ({ since }: HostContainer, { deployment }: Pick<StepContext, 'deployment'>): boolean =>
  since > deployment.createdAt

/** With everything that only this version needed. What can't be removed stays. */
export async function removeContainer(
  context: StepContext,
  { name, version }: Pick<HostContainer, 'name' | 'version'>,
): Promise<void> {
  const { project, environment } = context
  const commands = [
    `docker rm -f ${shellQuoted(name)}`,
    `rm -f "$HOME"/.plovin/${shellQuoted(`${name}.env`)}`,
    `docker image rm ${shellQuoted(`${imageName(project)}:${version}`)}`,
  ]
  if (/^[\w.-]*[\w-][\w.-]*$/.test(version)) {
    const stack = context.plan.compose?.project ?? stackName(project, environment)
    const labels = [`plovin.project=${project.id}`, `plovin.version=${version}`]
    const filters = labels.map(label => `--filter ${shellQuoted(`label=${label}`)}`).join(' ')
    const images = `docker image ls ${filters} --format '{{.Repository}}:{{.Tag}}'`
    commands.push(
      `rm -rf "$HOME"/.plovin/${shellQuoted(stack)}/versions/${shellQuoted(version)}`,
      // By their names: by its id, an image would lose the name that it was released by too.
      `${images} | grep -v -e '${PASSED}$' -e '<none>' | xargs docker image rm`,
    )
  }
  await onHost(context, `{ ${commands.join('; ')}; } >/dev/null 2>&1 || true`, { echo: false })
}
