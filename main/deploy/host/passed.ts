// Keeps the images of deployments that have passed their last step, since production gets exactly what was tested. Each
// image gets a second name for that. The first name goes to whatever is built of the same commit next, and is removed
// together with the version's container.

import { shellQuoted } from '../../core/process'
import type { StepContext } from '../steps/records'
import { onHost } from './on-host'

/** What the second name has behind the first. */
export const PASSED = '-passed'

const KEPT_MS = 30 * 86_400_000
/** How many versions of a product are kept: a small host would be full of them long before they are old. */
const KEPT_VERSIONS = 5

/** "acme/shop:1a2b3c4-passed" */
export const passedName = (image: string): string => `${image}${PASSED}`

/** The image to start. Production gets what has passed the test environment, whatever was built of the same commit since. */
export const imageToRun = ({
  plan,
  environment,
}: Pick<StepContext, 'environment'> & { plan: Pick<StepContext['plan'], 'image' | 'version'> }): string =>
  environment === 'production' && isBuilt(plan) ? passedName(plan.image) : plan.image

/** Whether the image was built from the repository, and not taken from a registry: then the version is its tag. */
export const isBuilt = ({ image, version }: Pick<StepContext['plan'], 'image' | 'version'>): boolean =>
  image.endsWith(`:${version}`)

/** "1a2b3c4" for "acme/shop:1a2b3c4-passed" */
const versionIn = (passedImage: string): string =>
  passedImage.slice(passedImage.lastIndexOf(':') + 1, -PASSED.length)

/**
 * The images to be removed: those that have passed more than 30 days ago, or before the newest versions. `since` is when each has
 * passed last, and `inUse` has the versions that still have a container.
 */
export function outdated(
  passed: readonly { image: string; since: number }[],
  inUse: ReadonlySet<string>,
  now = Date.now(),
): string[] {
  const newestFirst = passed.toSorted((one, other) => other.since - one.since)
  // A version of several services has several images.
  const versions = [...new Set(newestFirst.map(({ image }) => versionIn(image)))]
  const newestVersions = versions.slice(0, KEPT_VERSIONS)
  return newestFirst
    .filter(({ image, since }) => {
      const version = versionIn(image)
      return !inUse.has(version) && (now - since > KEPT_MS || !newestVersions.includes(version))
    })
    .map(({ image }) => image)
}

/** At the end of a deployment: gives its images their second names, and removes those that are outdated. */
export async function keepPassed(context: StepContext): Promise<void> {
  const { plan, project } = context
  // After the names, this prints the versions that still have a container, a "#", and the images that have passed.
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
      // Some engines don't know the time, and say the year 1.
      return { image, since: time > 0 ? time : Date.now() }
    })
  const old = outdated(passed, inUse)
  if (old.length) await onHost(context, `docker image rm ${old.map(shellQuoted).join(' ')}`, { echo: false })
}

/** The images of the plan that are built from the repository. */
export const imagesOf = ({ compose, image }: StepContext['plan']): string[] =>
  compose ? compose.images : [image]
