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

const NO_DOCKER = '#nodocker'
const REVISION = '{{index .Config.Labels "org.opencontainers.image.revision"}}|'
/** In bytes of what was sent, packed. */
const TOLD_EVERY = 25_000_000

/** "acme/shop:1a2b3c4", "3 images" */
const named = (images: readonly string[]): string =>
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
    add(`${named(images)} ${images.length === 1 ? 'is' : 'are'} already on ${plan.host}.`, 'ok')
    return { detail: `${named(images)} already on ${plan.host}`, used: true }
  }
  const size = sizeText(await send(context, missing))
  add(`Loaded ${missing.join(', ')} on ${plan.host} (${size} sent).`, 'ok')
  const which = missing.length === 1 ? '' : ` (${missing.length} images)`
  return { detail: `docker save${which} | ssh ${plan.host} docker load · ${size}`, used: true }
}

/** Without a commit, whatever has the name is meant. */
async function missingOf(context: StepContext, images: readonly string[]): Promise<string[]> {
  const { plan } = context
  const look = `echo "$(docker image inspect --format ${shellQuoted(REVISION)} "$image" 2>/dev/null)"`
  const { stdout } = await onHost(
    context,
    `if command -v docker >/dev/null; then for image in ${images.map(shellQuoted).join(' ')}; do ${look}; done; else echo '${NO_DOCKER}'; fi`,
  )
  const found = stdout.split('\n')
  if (found[0] === NO_DOCKER) throw noDocker(plan.host)
  return images.filter((_, at) => !found[at] || (plan.sha && found[at] !== `${plan.sha}|`))
}

/** Answers how many bytes have gone. */
async function send(context: StepContext, images: readonly string[]): Promise<number> {
  const { plan, host, env, signal, add, activity } = context
  if (!host) throw noHost()
  const docker = await localDocker(context)
  const deadline = within(TRANSFER_TIMEOUT_MS)
  const what = named(images)
  const attempt = (platform: readonly string[]) => {
    const args = ['save', ...platform, ...images]
    add(`docker ${args.join(' ')} | gzip | ssh ${plan.host} 'gunzip | docker load'`, 'cmd')
    activity(`Sending ${what} to ${plan.host}…`)
    let told = 0
    return pipeImage(host, docker, args, env, {
      signal: AbortSignal.any([signal, deadline]),
      onProgress: bytes => {
        if (bytes < told + TOLD_EVERY) return
        told = bytes
        activity(`Sending ${what} to ${plan.host}… ${sizeText(bytes)}`)
        add(`sent ${sizeText(bytes)}…`, 'dim')
      },
      onLine: line => add(line, lineLevel(line)),
    })
  }
  let sent = await attempt(['--platform', plan.platform])
  // An older Docker, which has one platform of each image only.
  if (!sent.ok && !sent.aborted && /unknown flag: --platform/.test(sent.stderr)) sent = await attempt([])
  throwIfCanceled(signal)
  if (sent.ok) return sent.bytes
  if (deadline.aborted) {
    throw new StepError('Sending the image didn’t finish in 30 minutes.', [
      'The connection to the test host is slow: a smaller image helps (multi-stage build, .dockerignore).',
    ])
  }
  if (sent.sshFailed) {
    const { message, causes } = sshProblem(
      { code: 255, stdout: '', stderr: sent.stderr, timedOut: false, aborted: false },
      host,
    )
    throw new StepError(message, causes, { toolId: 'docker', unreachable: true, code: 'no_ssh' })
  }
  throw (
    dockerProblem(sent.stderr, context) ??
    new StepError(`Sending the image failed: ${tail(sent.stderr, 1) || 'docker load failed'}`)
  )
}

const noDocker = (host: string) =>
  new StepError(`Docker isn’t installed on ${host}.`, ['Install Docker Engine on the test host.'], {
    toolId: 'docker',
    code: 'no_docker',
  })

/** Stopped containers and images that nothing runs are ways back, with data in them: no advice may cost them. */
export const MAKES_ROOM =
  'docker builder prune and docker image prune, both without -a, remove only what nothing needs any more'

/** What a command on the host says when it is Docker there that needs the user. */
export function dockerProblem(
  said: string,
  { plan, host }: Pick<StepContext, 'plan' | 'host'>,
): StepError | null {
  if (/docker: (?:command )?not found/i.test(said)) return noDocker(plan.host)
  if (/permission denied.*docker|docker\.sock.*permission denied/i.test(said)) {
    const user = host?.user ?? ''
    return new StepError(
      `${user} can’t use Docker on ${plan.host}.`,
      [`Add ${user} to the docker group on the host (then log in again).`],
      { toolId: 'docker', code: 'docker_denied' },
    )
  }
  if (!/no space left/i.test(said)) return null
  return new StepError(`${plan.host} ran out of disk space.`, [`Free space on the host (${MAKES_ROOM}).`], {
    code: 'disk_full',
  })
}
