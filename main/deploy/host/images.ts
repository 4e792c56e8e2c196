// Whether an image is there already, here or on the host, and this computer's own Docker.

import { OS } from '../../core/platform'
import { run, shellQuoted, which } from '../../core/process'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { onHost } from './on-host'
import { passedName } from './passed'

const QUESTION_MS = 20_000

/** Every image gets these labels, so that it is known which commit and which setup it was built of. */
export const imageLabels = ({ plan, project }: Pick<StepContext, 'plan' | 'project'>) => ({
  'org.opencontainers.image.revision': plan.sha ?? '',
  'plovin.project': project.id,
  'plovin.build': plan.marks?.build ?? '',
})

const labelOf = (name: string) => `{{index .Config.Labels "${name}"}}`
/** For Docker: prints the commit and the digest of the setup that an image was built of. `originOf` says what has to be there. */
const ORIGIN = `${labelOf('org.opencontainers.image.revision')}|${labelOf('plovin.build')}`
const originOf = ({ sha, marks }: StepContext['plan']) => `${sha}|${marks?.build ?? ''}`

/**
 * The size of all images together. Null: the host lacks one that was built of this commit with this setup. When the plan has no
 * commit, any image of the name counts: it is a way back to a version that another computer has deployed.
 */
export async function sizeOnHost(context: StepContext, images: readonly string[]): Promise<number | null> {
  const { plan } = context
  if (!images.length) return null
  const names = images.flatMap(image => [image, passedName(image)])
  const look = `echo "$(docker image inspect --format ${shellQuoted(`${ORIGIN}|{{.Size}}`)} "$image" 2>/dev/null)"`
  const command = `for image in ${names.map(shellQuoted).join(' ')}; do ${look}; done`
  const { stdout } = await onHost(context, command, { echo: false })

  // Two lines for each image: one for its name, and one for the name that it got when it had passed.
  const lines = stdout.split('\n')
  const origin = plan.sha ? `${originOf(plan)}|` : ''
  const isWanted = (line = '') => line !== '' && line.startsWith(origin)
  let size = 0
  const unnamedImages: string[] = []
  for (const [index, image] of images.entries()) {
    const lineOfName = lines[index * 2]
    const lineOfPassed = lines[index * 2 + 1]
    const line = [lineOfName, lineOfPassed].find(isWanted)
    if (!line) return null
    if (line !== lineOfName) unnamedImages.push(image)
    size += Number(line.slice(line.lastIndexOf('|') + 1))
  }

  // Their names were removed with a container, or went to another build of the commit.
  const tagAgain = unnamedImages.map(
    image => `docker tag ${shellQuoted(passedName(image))} ${shellQuoted(image)}`,
  )
  if (tagAgain.length) await onHost(context, tagAgain.join(' && '))
  return size
}

/**
 * The size of all images together, in this computer's Docker. Null: one is missing, or was built of another commit, with another setup
 * or for another platform than the host's. Null also when the plan has no commit.
 */
export async function sizeHere(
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

/** Null unless every image begins with that origin. */
function sizeOf(answer: string, images: readonly string[], origin: string): number | null {
  const lines = answer.trimEnd().split('\n')
  if (lines.length !== images.length || !lines.every(line => line.startsWith(`${origin}|`))) return null
  return lines.reduce((sum, line) => sum + Number(line.slice(origin.length + 1)), 0)
}

/** The path of Docker's program. For reading a compose file, its engine needn't run. */
export async function dockerProgram({ env }: Pick<StepContext, 'env'>): Promise<string> {
  const docker = await which('docker', env)
  if (docker) return docker
  throw new StepError(
    `Docker isn’t installed on ${OS.thisDevice}.`,
    ['Install Docker Desktop (Integrations → Docker).'],
    { toolId: 'docker', code: 'no_local_docker' },
  )
}

/** The path of Docker's program. Throws when its engine doesn't run. */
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
