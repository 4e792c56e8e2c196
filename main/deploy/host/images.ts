// Whether an image is there already, here or on the host, and this computer's own Docker.

import { OS } from '../../core/platform'
import { run, shellQuoted, which } from '../../core/process'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { onHost } from './on-host'
import { passedName } from './passed'

const QUESTION_MS = 20_000

/** Each image carries them, so that it is known what it was built of. */
export const imageLabels = ({ plan, project }: Pick<StepContext, 'plan' | 'project'>) => ({
  'org.opencontainers.image.revision': plan.sha ?? '',
  'plovin.project': project.id,
  'plovin.build': plan.marks?.build ?? '',
})

const label = (name: string) => `{{index .Config.Labels "${name}"}}`
const ORIGIN = `${label('org.opencontainers.image.revision')}|${label('plovin.build')}`
const originOf = ({ sha, marks }: StepContext['plan']) => `${sha}|${marks?.build ?? ''}`

/**
 * The size of all, when the host has each of them, built of this commit in this way. Without a commit, whatever has the
 * name is meant: a way back to a version from another computer.
 */
export async function onHostAlready(context: StepContext, images: readonly string[]): Promise<number | null> {
  const { plan } = context
  if (!images.length) return null
  const names = images.flatMap(image => [image, passedName(image)])
  const look = `echo "$(docker image inspect --format ${shellQuoted(`${ORIGIN}|{{.Size}}`)} "$image" 2>/dev/null)"`
  const command = `for image in ${names.map(shellQuoted).join(' ')}; do ${look}; done`
  const { stdout } = await onHost(context, command, { echo: false })
  const found = stdout.split('\n')
  const wanted = plan.sha ? `${originOf(plan)}|` : ''
  let size = 0
  const lost: string[] = []
  for (const [at, image] of images.entries()) {
    const isWanted = (line = '') => line !== '' && line.startsWith(wanted)
    const own = found[at * 2]
    const passed = found[at * 2 + 1]
    const right = [own, passed].find(isWanted)
    if (!right) return null
    if (right !== own) lost.push(image)
    size += Number(right.slice(right.lastIndexOf('|') + 1))
  }
  // The name was removed with its container, or went to another build of the commit.
  const back = lost.map(image => `docker tag ${shellQuoted(passedName(image))} ${shellQuoted(image)}`)
  if (back.length) await onHost(context, back.join(' && '))
  return size
}

/** The same, of this computer's Docker; only those for the host's platform count. */
export async function hereAlready(
  { plan, env, signal }: StepContext,
  docker: string,
  images: readonly string[],
): Promise<number | null> {
  if (!plan.sha || !images.length) return null
  const format = `${ORIGIN}|{{.Os}}/{{.Architecture}}|{{.Size}}`
  const args = ['image', 'inspect', '--format', format, ...images]
  const { code, stdout } = await run(docker, args, { env, signal, timeoutMs: QUESTION_MS, windowsHide: true })
  throwIfCanceled(signal)
  return code === 0 ? sizeOf(stdout, images, `${originOf(plan)}|${plan.platform}`) : null
}

function sizeOf(answer: string, images: readonly string[], origin: string): number | null {
  const lines = answer.trimEnd().split('\n')
  if (lines.length !== images.length || !lines.every(line => line.startsWith(`${origin}|`))) return null
  return lines.reduce((sum, line) => sum + Number(line.slice(origin.length + 1)), 0)
}

/** The path of the program. Reading a compose file takes no engine. */
export async function dockerProgram({ env }: Pick<StepContext, 'env'>): Promise<string> {
  const docker = await which('docker', env)
  if (docker) return docker
  throw new StepError(
    `Docker isn’t installed on ${OS.thisDevice}.`,
    ['Install Docker Desktop (Integrations → Docker).'],
    { toolId: 'docker', code: 'no_local_docker' },
  )
}

/** The same, once its engine answers. */
export async function localDocker(context: Pick<StepContext, 'env' | 'signal'>): Promise<string> {
  const { env, signal } = context
  const docker = await dockerProgram(context)
  const args = ['version', '--format', '{{.Server.Version}}']
  const { code } = await run(docker, args, { env, signal, timeoutMs: 15_000, windowsHide: true })
  throwIfCanceled(signal)
  if (code === 0) return docker
  throw new StepError(
    `Docker isn’t running on ${OS.thisDevice}.`,
    ['Start Docker Desktop (or your engine), then retry.'],
    { toolId: 'docker', code: 'no_local_docker' },
  )
}
