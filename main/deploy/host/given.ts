// What a container is given besides its image. Production's are given what `givenTo` lists, and nothing else: whatever else a version
// had while it was tested, as its compose file says, it would lack there.

import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { shellQuoted } from '../../core/process'
import { runOptions } from '../compose/options'
import type { Given } from '../records'
import { StepError } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { tail } from '../steps/text'
import { askDocker } from './ask-docker'
import { imageToRun } from './passed'
import { isKept, type Mount, storedData } from './stored-data'
import { isStoredAt } from './stored-paths'

const NOT_WRITTEN = '#not written'
const GONE = '#gone'

/** For a single container, and for the migrations that run in one. */
export async function givenTo(
  context: StepContext,
  { files, args }: Variables,
): Promise<{
  /** Shell commands that come before the container's. */
  prepare: string
  /** They end with the image. */
  args: string[]
  /** Folders that are kept from version to version. */
  stored: string[]
}> {
  const stored = await storedData(context)
  return {
    prepare: `${files}\n${stored.prepare}`,
    args: [
      // What was built here is in no registry: whatever has its name there is a stranger's.
      '--pull=never',
      ...runOptions(context.setup),
      ...stored.args,
      ...args,
      shellQuoted(imageToRun(context)),
    ],
    stored: stored.volumes.map(({ path }) => path),
  }
}

// ── What a container was given ───────────────────────────────────────────────────────────────────────────────────

const Names = z.array(z.string())
/** As a log tells it, into which others write too. */
export const GivenForm: z.ZodType<Given> = z.object({
  variables: Names,
  hosts: Names,
  mounts: Names,
  settings: Names,
})

/** Newer versions of Docker leave out what is empty. */
interface Config {
  Env?: string[] | null
  Entrypoint?: string[] | null
  Cmd?: string[] | null
  WorkingDir?: string
  User?: string
  Healthcheck?: { Test?: string[] }
}

/** Null: there is nothing that could be missed. */
const SETTINGS: Record<string, (config: Config) => unknown> = {
  command: ({ Entrypoint, Cmd, WorkingDir = '' }) => [Entrypoint ?? [], Cmd ?? [], WorkingDir],
  user: ({ User = '' }) => User,
  'health check': ({ Healthcheck: { Test = [] } = {} }) => (Test[0] === 'NONE' ? null : Test),
}

/** Docker gives each container those of its host's own settings. */
const PROXIES = /^(?:https?|ftp|all|no)_proxy$/i

const PARTS = '{{json .Config}}{{println}}{{json .HostConfig.ExtraHosts}}{{println}}{{json .Mounts}}'

export async function wasGiven(context: Parameters<typeof askDocker>[0], container: string): Promise<Given> {
  const name = shellQuoted(container)
  const look = `docker inspect --format '${PARTS}' ${name} && docker image inspect --format '{{json .Config}}' "$(docker inspect --format '{{.Image}}' ${name})"`
  const { code, stdout, stderr } = await askDocker(context, look, `what ${container} was given`, {
    isPrivate: true,
  })
  if (code !== 0) throw new Error(`docker inspect ${container}: ${tail(stderr, 1)}`)
  // A login may print lines of its own.
  const parts = stdout.trimEnd().split('\n').slice(-4)
  return givenIn(...(parts.map(part => JSON.parse(part)) as Parameters<typeof givenIn>))
}

export function givenIn(
  config: Config,
  hosts: string[] | null,
  mounts: Mount[] | null,
  image: Config,
): Given {
  const variables = (config.Env ?? []).filter(variable => !image.Env?.includes(variable))
  return {
    // One that has no value is given to nobody.
    variables: variables
      .flatMap(variable => /^[^=]+(?==.)/s.exec(variable) ?? [])
      .filter(name => !PROXIES.test(name)),
    hosts: (hosts ?? []).map(entry => entry.slice(0, entry.indexOf(':'))),
    mounts: (mounts ?? []).flatMap(mount =>
      mount.Type !== 'tmpfs' && isStoredAt(mount.Destination) && !isKept(mount) ? mount.Destination : [],
    ),
    settings: Object.entries(SETTINGS).flatMap(([what, of]) =>
      of(config) === null || isDeepStrictEqual(of(config), of(image)) ? [] : what,
    ),
  }
}

// ── Variables ────────────────────────────────────────────────────────────────────────────────────────────────────

export interface Kept {
  /** The container that they were written for. */
  container: string
  /** That container had variables: without them, another one must not start. */
  isNeeded: boolean
}

interface Variables {
  /** Shell commands that come before the container's. */
  files: string
  args: string[]
}

const fileOf = (container: string) => `"$HOME"/.plovin/${shellQuoted(`${container}.env`)}`
/** A file has one line for each, so those with several lines go through the environment of the command. */
const longFileOf = (container: string) => `"$HOME"/.plovin/${shellQuoted(`${container}.env.sh`)}`

/** They stay on the host, for the day that the container is to be made anew. */
export function variables(container: string, env: Readonly<Record<string, string>>): Variables {
  const all = Object.entries(env)
  const isLong = ([, value]: [string, string]) => /[\r\n]/.test(value)
  const long = all.filter(isLong)
  const lines = all.filter(one => !isLong(one)).map(([name, value]) => `${name}=${value}\n`)
  const exports = long.map(([name, value]) => `export ${shellQuoted(name)}=${shellQuoted(value)}\n`)
  const names = `long=${shellQuoted(long.map(([name]) => `-e ${name}`).join(' '))}\n`
  const file = fileOf(container)
  const longFile = longFileOf(container)
  const writes = [
    'mkdir -p "$HOME/.plovin"',
    'chmod 700 "$HOME/.plovin"',
    'umask 077',
    `rm -f ${file} ${longFile}`,
    `printf %s ${shellQuoted(lines.join(''))} >${file}`,
    ...(long.length ? [`printf %s ${shellQuoted(exports.join('') + names)} >${longFile}`] : []),
  ]
  return {
    files: all.length
      ? `{ ${writes.join(' && ')}; } || { echo '${NOT_WRITTEN}'; exit 1; }${long.length ? `\n. ${longFile}` : ''}`
      : `rm -f ${file} ${longFile}`,
    args: all.length ? [`--env-file ${file}`, ...(long.length ? ['$long'] : [])] : [],
  }
}

export function keptVariables(container: string, { container: from, isNeeded }: Kept): Variables {
  const file = fileOf(container)
  const longFile = longFileOf(container)
  const copies =
    container === from
      ? []
      : [
          `[ ! -e ${fileOf(from)} ] || cp -p ${fileOf(from)} ${file}`,
          `[ ! -e ${longFileOf(from)} ] || cp -p ${longFileOf(from)} ${longFile}`,
        ]
  const must = isNeeded ? [`[ -e ${file} ] || { echo '${GONE}'; exit 1; }`] : []
  const read = [`[ ! -e ${longFile} ] || . ${longFile}`, `[ ! -e ${file} ] || set -- --env-file ${file}`]
  return { files: [...copies, ...must, ...read].join('\n'), args: ['"$@"', '$long'] }
}

export function throwIfNotWritten(
  { plan }: Pick<StepContext, 'plan'>,
  { stdout, stderr }: { stdout: string; stderr: string },
): void {
  if (stdout.startsWith(NOT_WRITTEN)) {
    throw new StepError(`Couldn’t write the container’s variables on ${plan.host}: ${tail(stderr, 1)}`)
  }
  if (stdout.startsWith(GONE)) {
    throw new StepError(`The variables of ${plan.version} are gone from ${plan.host}: it can’t be started.`, [
      'Its container and its file in ~/.plovin were removed there: release the version anew.',
    ])
  }
}
