// The second step: makes sure that the host has every image that was built from the repository.

import { pipeImage } from '../../connectors/ssh/pipe'
import { sshProblem } from '../../connectors/ssh/problem'
import { shellQuoted } from '../../core/process'
import { within } from '../../core/time-limit'
import { noHost, StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext, StepResult } from '../steps/records'
import { lineLevel, sizeText, tail } from '../steps/text'
import { TRANSFER_TIMEOUT_MS } from './build-on-host'
import { localDocker } from './images'
import { onHost } from './on-host'
import { imagesOf } from './passed'

/** The script prints this line when the host has no Docker. */
const NO_DOCKER = '#nodocker'
/** For Docker: prints the commit that an image was built of. The "|" shows that there is an image, also when it names no commit. */
const REVISION = '{{index .Config.Labels "org.opencontainers.image.revision"}}|'
/** The log gets a line for each so many bytes that were sent, after compression. */
const BYTES_PER_LINE = 25_000_000

/** "acme/shop:1a2b3c4", "3 images" */
const imagesText = (images: readonly string[]): string =>
  images.length === 1 ? (images[0] ?? '') : `${images.length} images`

export async function transferImage(context: StepContext): Promise<StepResult> {
  const { plan, add } = context
  const images = imagesOf(plan)
  if (!images.length) {
    add('No service builds from the repository: the test host pulls every image itself.')
    return { skipped: true, detail: `nothing to send · ${plan.host} pulls the images` }
  }
  const missing = await missingOf(context, images)
  if (!missing.length) {
    add(`${imagesText(images)} ${images.length === 1 ? 'is' : 'are'} already on ${plan.host}.`, 'ok')
    // `used`: Docker has answered on the host, which Integrations notes down as a sign that it works.
    return { detail: `${imagesText(images)} already on ${plan.host}`, used: true }
  }

  const size = sizeText(await send(context, missing))
  add(`Loaded ${missing.join(', ')} on ${plan.host} (${size} sent).`, 'ok')
  const which = missing.length === 1 ? '' : ` (${missing.length} images)`
  return { detail: `docker save${which} | ssh ${plan.host} docker load · ${size}`, used: true }
}

/** The images that the host lacks, or has of another commit. When the plan has no commit, any image of the name counts. */
async function missingOf(context: StepContext, images: readonly string[]): Promise<string[]> {
  const { plan } = context
  const look = `echo "$(docker image inspect --format ${shellQuoted(REVISION)} "$image" 2>/dev/null)"`
  const { stdout } = await onHost(
    context,
    `if command -v docker >/dev/null; then for image in ${images.map(shellQuoted).join(' ')}; do ${look}; done; else echo '${NO_DOCKER}'; fi`,
  )
  const revisions = stdout.split('\n')
  if (revisions[0] === NO_DOCKER) throw noDocker(plan.host)
  return images.filter((_, index) => {
    const revision = revisions[index]
    return !revision || (plan.sha && revision !== `${plan.sha}|`)
  })
}

/** Answers how many bytes were sent. */
async function send(context: StepContext, images: readonly string[]): Promise<number> {
  const { plan, host, env, signal, add, activity } = context
  if (!host) throw noHost()
  const docker = await localDocker(context)
  const deadline = within(TRANSFER_TIMEOUT_MS)
  const sending = `Sending ${imagesText(images)} to ${plan.host}…`
  const attempt = (platform: readonly string[]) => {
    const args = ['save', ...platform, ...images]
    add(`docker ${args.join(' ')} | gzip | ssh ${plan.host} 'gunzip | docker load'`, 'cmd')
    activity(sending)
    let loggedBytes = 0
    return pipeImage(host, docker, args, env, {
      signal: AbortSignal.any([signal, deadline]),
      onProgress: bytes => {
        if (bytes < loggedBytes + BYTES_PER_LINE) return
        loggedBytes = bytes
        activity(`${sending} ${sizeText(bytes)}`)
        add(`sent ${sizeText(bytes)}…`, 'dim')
      },
      onLine: line => add(line, lineLevel(line)),
    })
  }

  let result = await attempt(['--platform', plan.platform])
  // An older Docker has one platform of each image only, and doesn't know the option.
  const isOldDocker = !result.ok && !result.aborted && /unknown flag: --platform/.test(result.stderr)
  if (isOldDocker) result = await attempt([])
  throwIfCanceled(signal)
  if (result.ok) return result.bytes

  if (deadline.aborted) {
    throw new StepError('Sending the image didn’t finish in 30 minutes.', [
      'The connection to the test host is slow: a smaller image helps (multi-stage build, .dockerignore).',
    ])
  }
  if (result.sshFailed) {
    const { message, causes } = sshProblem(
      { code: 255, stdout: '', stderr: result.stderr, timedOut: false, aborted: false },
      host,
    )
    throw new StepError(message, causes, { toolId: 'docker', unreachable: true, code: 'no_ssh' })
  }
  throw (
    dockerProblem(result.stderr, context) ??
    new StepError(`Sending the image failed: ${tail(result.stderr, 1) || 'docker load failed'}`)
  )
}

const noDocker = (host: string) =>
  new StepError(`Docker isn’t installed on ${host}.`, ['Install Docker Engine on the test host.'], {
    toolId: 'docker',
    code: 'no_docker',
  })

/**
 * How the user makes room on a host's disk. Stopped containers, and images that nothing runs, are ways back to earlier versions,
 * and may have data in them: no advice may cost them.
 */
export const MAKES_ROOM =
  'docker builder prune and docker image prune, both without -a, remove only what nothing needs any more'

/** The error for a command's output when the user has to do something about the host's Docker. Null: it is another failure. */
export function dockerProblem(
  output: string,
  { plan, host }: Pick<StepContext, 'plan' | 'host'>,
): StepError | null {
  if (/docker: (?:command )?not found/i.test(output)) return noDocker(plan.host)
  if (/permission denied.*docker|docker\.sock.*permission denied/i.test(output)) {
    const user = host?.user ?? ''
    return new StepError(
      `${user} can’t use Docker on ${plan.host}.`,
      [`Add ${user} to the docker group on the host (then log in again).`],
      { toolId: 'docker', code: 'docker_denied' },
    )
  }
  if (!/no space left/i.test(output)) return null
  return new StepError(`${plan.host} ran out of disk space.`, [`Free space on the host (${MAKES_ROOM}).`], {
    code: 'disk_full',
  })
}
