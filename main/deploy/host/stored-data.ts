// What a product stores on disk outlives its versions: it lies in volumes of the project, which each new version gets.

import { shellQuoted } from '../../core/process'
import { StepError } from '../steps/errors'
import { stackName } from '../steps/names'
import type { StepContext } from '../steps/records'
import { tail } from '../steps/text'
import { askDocker } from './ask-docker'
import { onHost } from './on-host'
import { imageToRun } from './passed'
import { isStoredAt, storedIn, volumeKey } from './stored-paths'

/** A command that prints the folders that the image's Dockerfile declares with VOLUME, a line for each. */
const declaredVolumes = (image: string): string =>
  `docker image inspect --format '{{range $path, $_ := .Config.Volumes}}{{println $path}}{{end}}' ${shellQuoted(image)} 2>/dev/null`

/** The folders that an image declares for stored data. */
export async function declaredBy(context: StepContext, image: string): Promise<string[]> {
  const { stdout } = await onHost(context, `${declaredVolumes(image)} || true`, { echo: false })
  return storedIn(stdout)
}

/** As Docker prints it. */
export interface Mount {
  Type: string
  Name?: string
  Source: string
  Destination: string
  RW: boolean
}

/** Another container of the project, of either environment. */
interface Neighbour {
  environment: string
  version: string
  name: string
  created: string
  /** The mounts with stored data. */
  mounts: Mount[]
}

const labelOf = (label: string) => `{{index .Config.Labels "plovin.${label}"}}`
const NEIGHBOUR = `${labelOf('environment')}|${labelOf('version')}|{{slice .Name 1}}|{{.Created}}|{{json .Mounts}}`

/** Whether what is written there stays from version to version, in production too. */
export const isKept = ({ Type, Source, Destination, RW }: Mount): boolean =>
  RW && isStoredAt(Destination) && (Type === 'volume' || /\/\.plovin\/[^/]+\/shared\/data\//.test(Source))

function neighbourIn(line: string): Neighbour {
  const [environment = '', version = '', name = '', created = '', ...mounts] = line.split('|')
  return { environment, version, name, created, mounts: (JSON.parse(mounts.join('|')) ?? []).filter(isKept) }
}

/** Ends the sentence "Docker can't tell …". */
const SUBJECT = 'what earlier versions have stored'

/** Whether Docker says that a container has gone while it was asked about it. */
const isGone = (line: string): boolean => /no such (?:object|container)/i.test(line)

interface StoredData {
  /** Shell commands that make the new volumes, to run before "docker run". */
  prepare: string
  /** The options of "docker run" that mount the volumes. */
  args: string[]
  /** `path` is the folder in the container. `isNew`: no version has stored anything there yet. */
  volumes: { path: string; name: string; isNew: boolean }[]
}

/**
 * The volumes for a product that is a single container. Production has no compose file: it keeps the folders that the version's
 * container on the test environment keeps, and those that the version before has kept. So customers' data stays even when the
 * product has given up its compose file.
 */
export async function storedData(context: StepContext): Promise<StoredData> {
  const { project, environment, plan } = context
  const { declared, neighbours } = await lookAround(context)

  const ofEnvironment = neighbours
    .filter(one => one.environment === environment && one.name !== plan.container)
    .sort(
      (one, other) =>
        Number(isPrevious(context, other)) - Number(isPrevious(context, one)) ||
        other.created.localeCompare(one.created),
    )
  const paths = new Set([...declared, ...pathsToKeep(context, neighbours, ofEnvironment)])
  const volumes = [...paths]
    // Docker has no way to name a path with a colon.
    .filter(path => !path.includes(':'))
    .map(path => {
      // A volume keeps the name that it was made with, also when the project has got another one since.
      const existing = ofEnvironment
        .flatMap(({ mounts }) => mounts)
        .find(({ Type, Destination }) => Type === 'volume' && Destination === path)
      return {
        path,
        name: existing?.Name ?? `${stackName(project, environment)}_${volumeKey(project.id, path)}`,
        isNew: !existing,
      }
    })

  const labels = [`plovin.project=${project.id}`, `plovin.environment=${environment}`]
  const labelOptions = labels.map(text => `--label ${shellQuoted(text)}`).join(' ')
  return {
    prepare: volumes
      .filter(({ isNew }) => isNew)
      .map(({ name }) => `docker volume create ${labelOptions} ${shellQuoted(name)} >/dev/null || exit 1`)
      .join('\n'),
    args: volumes.map(({ name, path }) => `-v ${shellQuoted(`${name}:${path}`)}`),
    volumes,
  }
}

/** The folders that the version's image declares for stored data, and the project's containers on the host. */
async function lookAround(context: StepContext): Promise<{ declared: string[]; neighbours: Neighbour[] }> {
  const { project, plan } = context
  const script = `${declaredVolumes(imageToRun(context))}
echo '#'
all=$(docker ps -aq --filter ${shellQuoted(`label=plovin.project=${project.id}`)}) || exit 1
[ -z "$all" ] || docker inspect --format ${shellQuoted(NEIGHBOUR)} $all`
  const { code, stdout, stderr } = await askDocker(context, script, SUBJECT)

  // A host that can't tell must not be taken for one without data: the new version would start without its customers' data. A
  // container that has gone in between is no such failure.
  if (code !== 0 && !stderr.trim().split('\n').every(isGone)) {
    const why = tail(stderr, 1) || `exit ${code}`
    throw new StepError(`${plan.host} can’t tell ${SUBJECT}: ${why}`)
  }

  const separator = stdout.indexOf('#\n')
  const lines = stdout.slice(separator + 2).split('\n')
  return {
    declared: storedIn(stdout.slice(0, separator)),
    neighbours: lines.filter(Boolean).map(neighbourIn),
  }
}

/**
 * Whether the container is the live version's. Migrations run before the plan knows that one, and must find the data that the new
 * version is going to have: then the version is compared.
 */
const isPrevious = (
  { plan, liveVersion }: Pick<StepContext, 'plan' | 'liveVersion'>,
  { name, version }: Neighbour,
): boolean => (plan.previous ? name === plan.previous.container : version === liveVersion)

/** What production keeps besides the folders that the image declares. `ofEnvironment` has the live version's container first. */
function pathsToKeep(
  { environment, plan }: StepContext,
  neighbours: readonly Neighbour[],
  ofEnvironment: readonly Neighbour[],
): string[] {
  if (environment === 'test') return []
  const tested = neighbours.find(one => one.environment === 'test' && one.version === plan.version)
  // The version may have run before, and be started anew with the live one's data.
  const earlier = ofEnvironment.find(one => one.version === plan.version)
  const mounts = [tested, ofEnvironment[0], earlier].flatMap(one => one?.mounts ?? [])
  return mounts.map(({ Destination }) => Destination)
}

/**
 * Whether a container of an earlier version, which is to answer again, has the data that customers have left with the live one.
 * It has none of it where only later versions declare the folder as a volume.
 */
export async function hasStoredData(context: StepContext, container: string): Promise<boolean> {
  const { volumes } = await storedData(context)
  const existingVolumes = volumes.filter(({ isNew }) => !isNew)
  if (!existingVolumes.length) return true

  const name = shellQuoted(container)
  const look = `docker inspect --format '{{json .Mounts}}' ${name} && docker diff ${name}`
  const { code, stdout } = await askDocker(context, look, SUBJECT)
  if (code !== 0) return true

  const [mountsLine = '', ...changedFiles] = stdout.split('\n')
  const mounts: Mount[] = JSON.parse(mountsLine) ?? []
  return existingVolumes.every(({ path, name }) => {
    const mount = mounts.find(({ Destination }) => Destination === path)
    if (mount) return mount.Name === name
    // Without a mount, it has data of its own when it has written into the folder: "A /data/orders.db"
    return !changedFiles.some(line => line.slice(2).startsWith(`${path}/`))
  })
}
