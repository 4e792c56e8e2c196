// What has passed its last step is what is released. It gets a second name, since the first goes to whatever is built of
// the same commit next, and away with the version's container.

import { shellQuoted } from '../../core/process'
import type { StepContext } from '../steps/records'
import { onHost } from './on-host'

export const PASSED = '-passed'

const KEPT_MS = 30 * 86_400_000
/** So many of one product: a small host would be full of them long before they are old. */
const KEPT_VERSIONS = 5

/** "acme/shop:1a2b3c4-passed" */
export const passedName = (image: string): string => `${image}${PASSED}`

/** To production goes what has passed the test environment, whatever was built of the same commit since. */
export const imageToRun = ({
  plan,
  environment,
}: Pick<StepContext, 'environment'> & { plan: Pick<StepContext['plan'], 'image' | 'version'> }): string =>
  environment === 'production' && isBuilt(plan) ? passedName(plan.image) : plan.image

/** From the repository, and not taken from a registry. */
export const isBuilt = ({ image, version }: Pick<StepContext['plan'], 'image' | 'version'>): boolean =>
  image.endsWith(`:${version}`)

const versionIn = (passed: string): string => passed.slice(passed.lastIndexOf(':') + 1, -PASSED.length)

/** Those to be given up: of versions that nobody has come back to for 30 days, or for some later versions. */
export function outdated(
  passed: readonly { image: string; since: number }[],
  inUse: ReadonlySet<string>,
  now = Date.now(),
): string[] {
  const newestFirst = passed.toSorted((one, other) => other.since - one.since)
  // A version of several services has as many images.
  const kept = [...new Set(newestFirst.map(({ image }) => versionIn(image)))].slice(0, KEPT_VERSIONS)
  return newestFirst
    .filter(({ image, since }) => {
      const version = versionIn(image)
      return !inUse.has(version) && (now - since > KEPT_MS || !kept.includes(version))
    })
    .map(({ image }) => image)
}

/** For the end of a deployment. */
export async function keepPassed(context: StepContext): Promise<void> {
  const { plan, project } = context
  const script = [
    ...imagesOf(plan).map(image => `docker tag ${shellQuoted(image)} ${shellQuoted(passedName(image))}`),
    `docker ps -a --filter ${shellQuoted(`label=plovin.project=${project.id}`)} --format '{{.Label "plovin.version"}}'`,
    'echo "#"',
    `docker image ls --filter ${shellQuoted(`label=plovin.project=${project.id}`)} --format '{{.Repository}}:{{.Tag}}' |
      grep -e '${PASSED}$' | while read -r image; do
        echo "$image|$(docker image inspect --format '{{json .Metadata.LastTagTime}}' "$image")"
      done`,
  ].join('\n')
  const { stdout } = await onHost(context, script, { echo: false })
  const [versions = '', images = ''] = stdout.split('#\n')
  const inUse = new Set(versions.split('\n'))
  const passed = images
    .split('\n')
    .filter(Boolean)
    .map(line => {
      const [image = '', since = ''] = line.split('|')
      const time = Date.parse(since.replaceAll('"', ''))
      // Some engines don't know it, and say the year 1.
      return { image, since: time > 0 ? time : Date.now() }
    })
  const old = outdated(passed, inUse)
  if (old.length) await onHost(context, `docker image rm ${old.map(shellQuoted).join(' ')}`, { echo: false })
}

/** Those that are built from the repository. */
export const imagesOf = ({ compose, image }: StepContext['plan']): string[] =>
  compose ? compose.images : [image]
