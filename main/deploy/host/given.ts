// What a container is given besides its image. In production, a container is given what `runArguments` lists, and nothing else:
// whatever else a version had while it was tested, because its compose file says so, it would lack there.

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

/** A script prints this line when it couldn't write the variables, and the next when those of an earlier container are gone. */
const NOT_WRITTEN = '#not written'
const GONE = '#gone'

interface RunArguments {
  /** Shell commands to run before "docker run". */
  prepare: string
  /** What "docker run" gets behind its own options. The last one is the image. */
  args: string[]
  /** Folders of the container that are kept from version to version. */
  stored: string[]
}

/** For a product that is a single container, and for the migrations that run in one. */
export async function runArguments(
  context: StepContext,
  { files, args }: VariableCommands,
): Promise<RunArguments> {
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
/** The form of `Given` in a run's log. It is checked, since other computers write into that log too. */
export const GivenForm: z.ZodType<Given> = z.object({
  variables: Names,
  hosts: Names,
  mounts: Names,
  settings: Names,
})

/** The settings of a container or an image, as Docker prints them. Newer versions leave out what is empty. */
interface Config {
  Env?: string[] | null
  Entrypoint?: string[] | null
  Cmd?: string[] | null
  WorkingDir?: string
  User?: string
  Healthcheck?: { Test?: string[] }
}

/**
 * How each setting is read, by the name that people see. Null: the container lacks it, so there is nothing to miss in production.
 */
const SETTINGS: Record<string, (config: Config) => unknown> = {
  command: ({ Entrypoint, Cmd, WorkingDir = '' }) => [Entrypoint ?? [], Cmd ?? [], WorkingDir],
  user: ({ User = '' }) => User,
  'health check': ({ Healthcheck: { Test = [] } = {} }) => (Test[0] === 'NONE' ? null : Test),
}

/** Variables that Docker gives each container by itself, out of its host's settings. */
const PROXIES = /^(?:https?|ftp|all|no)_proxy$/i

/** Docker's template for the first three lines that `givenIn` is called with. */
const PARTS = '{{json .Config}}{{println}}{{json .HostConfig.ExtraHosts}}{{println}}{{json .Mounts}}'

/** Looks up on the host what a container was given. */
export async function lookUpGiven(
  context: Parameters<typeof askDocker>[0],
  container: string,
): Promise<Given> {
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

/** What a container has that its image hasn't. */
export function givenIn(
  config: Config,
  hosts: string[] | null,
  mounts: Mount[] | null,
  image: Config,
): Given {
  const variables = (config.Env ?? []).filter(variable => !image.Env?.includes(variable))
  return {
    // A variable with an empty value counts as none.
    variables: variables
      .flatMap(variable => /^[^=]+(?==.)/s.exec(variable) ?? [])
      .filter(name => !PROXIES.test(name)),
    hosts: (hosts ?? []).map(entry => entry.slice(0, entry.indexOf(':'))),
    mounts: (mounts ?? []).flatMap(mount =>
      mount.Type !== 'tmpfs' && isStoredAt(mount.Destination) && !isKept(mount) ? mount.Destination : [],
    ),
    settings: Object.entries(SETTINGS).flatMap(([name, read]) =>
      read(config) === null || isDeepStrictEqual(read(config), read(image)) ? [] : name,
    ),
  }
}

// ── Variables ────────────────────────────────────────────────────────────────────────────────────────────────────

/** Variables that lie on the host already, since an earlier container was started with them. */
export interface KeptVariables {
  /** The container that they were written for. */
  container: string
  /** That container had variables: without them, another one must not start. */
  isNeeded: boolean
}

interface VariableCommands {
  /** Shell commands that write or copy the files, to run before "docker run". */
  files: string
  /** The options of "docker run" that read them. */
  args: string[]
}

const fileOf = (container: string) => `"$HOME"/.plovin/${shellQuoted(`${container}.env`)}`
/**
 * Docker's file of variables has one line for each. Values with several lines can't be in it: a script exports them, and "docker
 * run" takes them out of its environment.
 */
const longFileOf = (container: string) => `"$HOME"/.plovin/${shellQuoted(`${container}.env.sh`)}`

/** Writes the variables to the host. They stay there, for the day that the container is to be made anew. */
export function newVariables(container: string, env: Readonly<Record<string, string>>): VariableCommands {
  const variables = Object.entries(env)
  const hasSeveralLines = ([, value]: [string, string]) => /[\r\n]/.test(value)
  const long = variables.filter(hasSeveralLines)
  const lines = variables
    .filter(variable => !hasSeveralLines(variable))
    .map(([name, value]) => `${name}=${value}\n`)
  const exports = long.map(([name, value]) => `export ${shellQuoted(name)}=${shellQuoted(value)}\n`)
  const longOptions = long.map(([name]) => `-e ${name}`).join(' ')
  const names = `long=${shellQuoted(longOptions)}\n`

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

  if (!variables.length) return { files: `rm -f ${file} ${longFile}`, args: [] }
  const write = `{ ${writes.join(' && ')}; } || { echo '${NOT_WRITTEN}'; exit 1; }`
  return long.length
    ? { files: `${write}\n. ${longFile}`, args: [`--env-file ${file}`, '$long'] }
    : { files: write, args: [`--env-file ${file}`] }
}

/** Starts the container with the variables of an earlier one, which this computer may not know. */
export function keptVariables(
  container: string,
  { container: from, isNeeded }: KeptVariables,
): VariableCommands {
  const file = fileOf(container)
  const longFile = longFileOf(container)
  const copies =
    container === from
      ? []
      : [
          `[ ! -e ${fileOf(from)} ] || cp -p ${fileOf(from)} ${file}`,
          `[ ! -e ${longFileOf(from)} ] || cp -p ${longFileOf(from)} ${longFile}`,
        ]
  const check = isNeeded ? [`[ -e ${file} ] || { echo '${GONE}'; exit 1; }`] : []
  const read = [`[ ! -e ${longFile} ] || . ${longFile}`, `[ ! -e ${file} ] || set -- --env-file ${file}`]
  return { files: [...copies, ...check, ...read].join('\n'), args: ['"$@"', '$long'] }
}

/** Reads in the output of the script whether the container has got its variables. */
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
