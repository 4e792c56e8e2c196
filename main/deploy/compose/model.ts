// A compose file as Docker Compose itself understands it: with what it includes, and every path in full.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { objectIn } from '../../../common/json'
import { type Env, OS } from '../../core/platform'
import { run, shellQuoted } from '../../core/process'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { StepError, throwIfCanceled } from '../steps/errors'
import { tail } from '../steps/text'

export class ComposeError extends StepError {}

export interface ComposeMount {
  type?: string
  source?: string
  target?: string
}

export interface BuildDefinition {
  context?: string
  dockerfile?: string
  additional_contexts?: string[] | Record<string, string>
  secrets?: (string | { source: string })[]
  ssh?: unknown
}

/** What is read of a service here; whatever else it has is handed on as it is. */
export interface ServiceDefinition {
  image?: string
  build?: BuildDefinition
  /** Those with variables in them stay texts. */
  ports?: (string | { target?: number | string })[]
  expose?: (string | number)[]
  profiles?: string[]
  depends_on?: Record<string, { condition?: string }>
  links?: string[]
  volumes_from?: string[]
  networks?: Record<string, { aliases?: string[] } | null>
  network_mode?: string
  volumes?: (string | ComposeMount)[]
  env_file?: (string | { path?: string; required?: boolean })[]
  labels?: string[] | Record<string, string>
  secrets?: (string | { source: string })[]
  configs?: (string | { source: string })[]
  deploy?: Record<string, unknown>
  restart?: string
  [key: string]: unknown
}

export interface VolumeDefinition {
  name?: string
  external?: boolean
  driver?: string
  driver_opts?: Record<string, string>
  labels?: string[] | Record<string, string>
}

export type FileDefinition = Record<string, unknown> & { file?: string }

export interface ComposeModel {
  services: Record<string, ServiceDefinition>
  volumes?: Record<string, VolumeDefinition | null>
  secrets?: Record<string, FileDefinition>
  configs?: Record<string, FileDefinition>
}

const READ_MS = 30_000
const NO_COMPOSE =
  /is not a docker command|unknown command:? "?(?:docker )?compose|unknown (?:shorthand )?flag: (?:--env-file|'f')/i

/** Only those of the user's own variables that Compose needs to read a file: the repository's may ask for any. */
const readingEnv = (env: Env): Env =>
  Object.fromEntries(
    Object.entries(env).filter(([name]) =>
      /^(?:PATH|HOME|DOCKER_CONFIG|TEMP|SYSTEMROOT|USERPROFILE|PROGRAM\w+)$/i.test(name),
    ),
  )

/** Files that Compose reads beside the repository's own. */
interface Given {
  variables: readonly string[]
  overrides: readonly string[]
}

/** Only the services that run by themselves. No variable has its value in it, unless there are some given. */
export async function resolveCompose(
  docker: string,
  dir: string,
  file: string,
  env: Env,
  signal?: AbortSignal,
  given?: Given,
): Promise<ComposeModel> {
  const result = await inTemporaryFolder('compose', async folder => {
    // The file of variables beside the compose file isn't the host's.
    const none = join(folder, 'none.env')
    await writeFile(none, '')
    const read = (...flags: string[]) =>
      run(
        docker,
        [
          'compose',
          ...(given?.variables ?? [none]).flatMap(path => ['--env-file', path]),
          '-p',
          'plovin',
          ...[join(dir, file), ...(given?.overrides ?? [])].flatMap(path => ['-f', path]),
          'config',
          '--format',
          'json',
          ...(given ? [] : ['--no-interpolate']),
          ...flags,
        ],
        { cwd: dir, env: readingEnv(env), timeoutMs: READ_MS, signal, windowsHide: true },
      )
    const first = await read('--no-env-resolution')
    // Older versions leave the files of variables alone by themselves.
    return /unknown flag: --no-env-resolution/i.test(first.stderr) ? read() : first
  })
  if (signal) throwIfCanceled(signal)
  if (result.code !== 0) {
    const said = `${result.stderr}\n${result.stdout}\n${result.spawnError ?? ''}`
    if (NO_COMPOSE.test(said)) {
      const included =
        OS.family === 'mac' ? 'Docker Desktop and OrbStack include it' : 'Docker Desktop includes it'
      throw new ComposeError(
        `Docker Compose isn’t installed on ${OS.thisDevice}.`,
        [`${included}; a bare docker CLI needs the compose plugin.`],
        { code: 'no_local_docker' },
      )
    }
    const why = result.timedOut ? 'docker compose didn’t answer' : tail(said, 1) || `exit ${result.code}`
    throw new ComposeError(`${file} doesn’t load: ${why}`, [
      ...(/required variable/i.test(why) ? ['Set it in the environment setup (Variables).'] : []),
      `\`docker compose -f ${shellQuoted(file)} config\` in the repository shows the problem.`,
    ])
  }
  const model = objectIn(result.stdout) as ComposeModel | null
  if (!model) throw new ComposeError(`Couldn’t read what docker compose made of ${file}.`)
  if (!Object.keys(model.services ?? {}).length) throw new ComposeError(`${file} has no services.`)
  const services = defaultProfile(model.services)
  if (!Object.keys(services).length) throw new ComposeError(`${file} has no services outside profiles.`)
  return { ...model, services }
}

/**
 * The same with the values of the variables in it, so that it is known where every path leads. What containers find in
 * their environment is left to the host, which has their files. `defaults` is the repository's own file of variables.
 */
export async function withValues(
  plain: ComposeModel,
  docker: string,
  dir: string,
  file: string,
  env: Env,
  { defaults, variables }: { defaults: string | null; variables: string },
  signal?: AbortSignal,
): Promise<ComposeModel> {
  if (!JSON.stringify(plain).includes('$')) return plain
  const model = await inTemporaryFolder('compose', async folder => {
    const place = async (name: string, text: string) => {
      await writeFile(join(folder, name), text, { mode: 0o600 })
      return join(folder, name)
    }
    // They may be missing here.
    const names = Object.keys(plain.services).map(
      name => `  ${JSON.stringify(name)}: { env_file: !reset [] }\n`,
    )
    return resolveCompose(docker, dir, file, env, signal, {
      variables: [...(defaults ? [defaults] : []), await place('variables.env', variables)],
      overrides: [await place('no-files.yaml', `services:\n${names.join('')}`)],
    })
  })
  const services = Object.entries(model.services).map(([name, service]) => {
    const { environment, env_file } = plain.services[name] ?? {}
    return [name, { ...service, environment, env_file }]
  })
  return { ...model, services: Object.fromEntries(services) }
}

/** The services without a profile, and those that they need. */
function defaultProfile(services: ComposeModel['services']): ComposeModel['services'] {
  const kept = new Set(Object.keys(services).filter(name => !services[name]?.profiles?.length))
  // A set is also walked through what is added on the way.
  for (const name of kept) {
    for (const needed of Object.keys(services[name]?.depends_on ?? {})) {
      if (services[needed]) kept.add(needed)
    }
  }
  return Object.fromEntries(Object.entries(services).filter(([name]) => kept.has(name)))
}
