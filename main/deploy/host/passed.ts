// What has passed its last step is what is released. It gets a second name, since the first goes to whatever is built of
// the same commit next, and away with the version's container.

import { shellQuoted } from '../../core/process'
import type { StepContext } from '../steps/records'
import { onHost } from './on-host'

export const PASSED = '-passed'

const KEPT_MS = 30 * 86_400_000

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

/** For the end of a deployment. Those of versions that nobody has come back to are given up after 30 days. */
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
  const old = images.split('\n').flatMap(line => {
    const [image = '', since = ''] = line.split('|')
    const version = image.slice(image.lastIndexOf(':') + 1, -PASSED.length)
    const age = Date.now() - Date.parse(since.replaceAll('"', ''))
    return age > KEPT_MS && !inUse.has(version) ? [shellQuoted(image)] : []
  })
  if (old.length) await onHost(context, `docker image rm ${old.join(' ')}`, { echo: false })
}

/** Those that are built from the repository. */
export const imagesOf = ({ compose, image }: StepContext['plan']): string[] =>
  compose ? compose.images : [image]
