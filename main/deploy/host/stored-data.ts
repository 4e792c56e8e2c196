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

/** What the Dockerfile keeps out of the image. */
const declaredVolumes = (image: string): string =>
  `docker image inspect --format '{{range $path, $_ := .Config.Volumes}}{{println $path}}{{end}}' ${shellQuoted(image)} 2>/dev/null`

export async function declaredBy(context: StepContext, image: string): Promise<string[]> {
  const { stdout } = await onHost(context, `${declaredVolumes(image)} || true`, { echo: false })
  return storedIn(stdout)
}

export interface Mount {
  Type: string
  Name?: string
  Source: string
  Destination: string
  RW: boolean
}

interface Neighbour {
  environment: string
  version: string
  name: string
  created: string
  /** By their paths in the container: what is written there stays. */
  mounts: Mount[]
}

const of = (label: string) => `{{index .Config.Labels "plovin.${label}"}}`
const NEIGHBOUR = `${of('environment')}|${of('version')}|{{slice .Name 1}}|{{.Created}}|{{json .Mounts}}`

/** From version to version, in production too. */
export const isKept = ({ Type, Source, Destination, RW }: Mount): boolean =>
  RW && isStoredAt(Destination) && (Type === 'volume' || /\/\.plovin\/[^/]+\/shared\/data\//.test(Source))

function neighbourIn(line: string): Neighbour {
  const [environment = '', version = '', name = '', created = '', ...mounts] = line.split('|')
  return { environment, version, name, created, mounts: (JSON.parse(mounts.join('|')) ?? []).filter(isKept) }
}

const UNTOLD = 'what earlier versions have stored'

const isGone = (line: string): boolean => /no such (?:object|container)/i.test(line)

interface StoredData {
  /** Shell commands that come before the container's. */
  prepare: string
  args: string[]
  /** `path`: in the container. `isNew`: no version has stored anything there yet. */
  volumes: { path: string; name: string; isNew: boolean }[]
}

/**
 * For a single container. Production has no compose file: it keeps what the version's own container on the test environment keeps, and
 * what the one before has kept. Customers' data stays also when the test environment does without the compose file by now.
 */
export async function storedData(context: StepContext): Promise<StoredData> {
  const { project, environment, plan, liveVersion } = context
  const script = `${declaredVolumes(imageToRun(context))}
echo '#'
all=$(docker ps -aq --filter ${shellQuoted(`label=plovin.project=${project.id}`)}) || exit 1
[ -z "$all" ] || docker inspect --format ${shellQuoted(NEIGHBOUR)} $all`
  const { code, stdout, stderr } = await askDocker(context, script, UNTOLD)
  // Taken for a host without any data, it would get a version that starts without its customers'. One that has gone in between has none.
  if (code !== 0 && !stderr.trim().split('\n').every(isGone)) {
    const why = tail(stderr, 1) || `exit ${code}`
    throw new StepError(`${plan.host} can’t tell ${UNTOLD}: ${why}`)
  }
  const at = stdout.indexOf('#\n')
  const declared = storedIn(stdout.slice(0, at))
  const all = stdout
    .slice(at + 2)
    .split('\n')
    .filter(Boolean)
    .map(neighbourIn)
  // Migrations come before anybody has looked for it, and must find the data that the new version is going to have.
  const isPrevious = ({ name, version }: Neighbour) =>
    Number(plan.previous ? name === plan.previous.container : version === liveVersion)
  const own = all
    .filter(one => one.environment === environment && one.name !== plan.container)
    .sort((one, other) => isPrevious(other) - isPrevious(one) || other.created.localeCompare(one.created))
  const tested = all.find(one => one.environment === 'test' && one.version === plan.version)
  // The version may have run before, and be started anew with the live one's data.
  const earlier = own.find(one => one.version === plan.version)
  const kept = environment === 'test' ? [] : [tested, own[0], earlier].flatMap(one => one?.mounts ?? [])
  const paths = new Set([...declared, ...kept.map(({ Destination }) => Destination)])
  const volumes = [...paths]
    // Docker has no way to name them.
    .filter(path => !path.includes(':'))
    .map(path => {
      // Earlier applications have left it to Docker to name them.
      const known = own
        .flatMap(({ mounts }) => mounts)
        .find(({ Type, Destination }) => Type === 'volume' && Destination === path)
      return {
        path,
        name: known?.Name ?? `${stackName(project, environment)}_${volumeKey(project.id, path)}`,
        isNew: !known,
      }
    })
  const labels = [`plovin.project=${project.id}`, `plovin.environment=${environment}`]
  const label = labels.map(text => `--label ${shellQuoted(text)}`).join(' ')
  return {
    prepare: volumes
      .filter(({ isNew }) => isNew)
      .map(({ name }) => `docker volume create ${label} ${shellQuoted(name)} >/dev/null || exit 1`)
      .join('\n'),
    args: volumes.map(({ name, path }) => `-v ${shellQuoted(`${name}:${path}`)}`),
    volumes,
  }
}

/**
 * Whether a version that is to answer again finds what customers have left with the live one. Earlier applications gave each container
 * volumes of its own, or none.
 */
export async function hasStoredData(context: StepContext, container: string): Promise<boolean> {
  const wanted = (await storedData(context)).volumes.filter(({ isNew }) => !isNew)
  if (!wanted.length) return true
  const name = shellQuoted(container)
  const look = `docker inspect --format '{{json .Mounts}}' ${name} && docker diff ${name}`
  const { code, stdout } = await askDocker(context, look, UNTOLD)
  if (code !== 0) return true
  const [listed = '', ...changed] = stdout.split('\n')
  const mounts: Mount[] = JSON.parse(listed) ?? []
  return wanted.every(({ path, name }) => {
    const there = mounts.find(({ Destination }) => Destination === path)
    return there ? there.Name === name : !changed.some(line => line.slice(2).startsWith(`${path}/`))
  })
}
