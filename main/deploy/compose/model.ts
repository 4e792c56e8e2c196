// A compose file as Docker Compose itself understands it: with what it includes, and every path in full.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { objectIn } from '../../../common/json'
import { type Env, OS } from '../../core/platform'
import { type ChildRunResult, run, shellQuoted } from '../../core/process'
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
  /** A port with a variable in it is still a text: "${PORT:-80}:3000" */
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
/** What Docker says when it has no Compose, or one that is too old. */
const NO_COMPOSE =
  /is not a docker command|unknown command:? "?(?:docker )?compose|unknown (?:shorthand )?flag: (?:--env-file|'f')/i

/** Only those of the user's own variables that Compose needs to read a file: the repository's may ask for any. */
const readingEnv = (env: Env): Env =>
  Object.fromEntries(
    Object.entries(env).filter(([name]) =>
      /^(?:PATH|HOME|DOCKER_CONFIG|TEMP|SYSTEMROOT|USERPROFILE|PROGRAM\w+)$/i.test(name),
    ),
  )

/** Paths of the files that Compose reads beside the compose file itself. The later ones win. */
interface ComposeInputs {
  variables: readonly string[]
  overrides: readonly string[]
}

/**
 * Reads a compose file with Docker's own program. The answer has only the services that start without a profile being asked for.
 * Variables stay as they are written ("${PORT}") unless `inputs` are given.
 */
export async function resolveCompose(
  docker: string,
  dir: string,
  file: string,
  env: Env,
  signal?: AbortSignal,
  inputs?: ComposeInputs,
): Promise<ComposeModel> {
  const result = await inTemporaryFolder('compose', async folder => {
    // Otherwise Compose would read the .env beside the compose file, and that isn't the host's.
    const noVariables = join(folder, 'none.env')
    await writeFile(noVariables, '')
    const variableFiles = inputs?.variables ?? [noVariables]
    const composeFiles = [join(dir, file), ...(inputs?.overrides ?? [])]
    const args = [
      'compose',
      ...variableFiles.flatMap(path => ['--env-file', path]),
      '-p',
      'plovin',
      ...composeFiles.flatMap(path => ['-f', path]),
      'config',
      '--format',
      'json',
      ...(inputs ? [] : ['--no-interpolate']),
    ]
    const read = (...flags: string[]) =>
      run(docker, [...args, ...flags], {
        cwd: dir,
        env: readingEnv(env),
        timeoutMs: READ_MS,
        signal,
        windowsHide: true,
      })
    const first = await read('--no-env-resolution')
    // Older versions leave the files of variables alone by themselves.
    return /unknown flag: --no-env-resolution/i.test(first.stderr) ? read() : first
  })
  if (signal) throwIfCanceled(signal)
  if (result.code !== 0) throw readFailure(file, result)

  const model = objectIn(result.stdout) as ComposeModel | null
  if (!model) throw new ComposeError(`Couldn’t read what docker compose made of ${file}.`)
  if (!Object.keys(model.services ?? {}).length) throw new ComposeError(`${file} has no services.`)
  const services = defaultProfile(model.services)
  if (!Object.keys(services).length) throw new ComposeError(`${file} has no services outside profiles.`)
  return { ...model, services }
}

function readFailure(file: string, result: ChildRunResult): ComposeError {
  const output = `${result.stderr}\n${result.stdout}\n${result.spawnError ?? ''}`
  if (NO_COMPOSE.test(output)) {
    const included =
      OS.family === 'mac' ? 'Docker Desktop and OrbStack include it' : 'Docker Desktop includes it'
    return new ComposeError(
      `Docker Compose isn’t installed on ${OS.thisDevice}.`,
      [`${included}; a bare docker CLI needs the compose plugin.`],
      { code: 'no_local_docker' },
    )
  }
  const why = result.timedOut ? 'docker compose didn’t answer' : tail(output, 1) || `exit ${result.code}`
  return new ComposeError(`${file} doesn’t load: ${why}`, [
    ...(/required variable/i.test(why) ? ['Set it in the environment setup (Variables).'] : []),
    `\`docker compose -f ${shellQuoted(file)} config\` in the repository shows the problem.`,
  ])
}

/**
 * Reads the compose file once more, with the values of the variables in it, so that it is known where every path leads. What
 * containers find in their environment is left to the host, which has their files. `plain` is what `resolveCompose` has read
 * before, `variables` the text of the setup's own, and `defaults` the path of the repository's file of variables.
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
    const variablesFile = join(folder, 'variables.env')
    await writeFile(variablesFile, variables, { mode: 0o600 })
    // The files of variables that services name may be missing here.
    const withoutFiles = Object.keys(plain.services).map(
      name => `  ${JSON.stringify(name)}: { env_file: !reset [] }\n`,
    )
    const override = join(folder, 'no-files.yaml')
    await writeFile(override, `services:\n${withoutFiles.join('')}`, { mode: 0o600 })
    return resolveCompose(docker, dir, file, env, signal, {
      variables: defaults ? [defaults, variablesFile] : [variablesFile],
      overrides: [override],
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
  const started = new Set(Object.keys(services).filter(name => !services[name]?.profiles?.length))
  // The loop also comes to the names that it adds, and so to what those services need.
  for (const name of started) {
    for (const needed of Object.keys(services[name]?.depends_on ?? {})) {
      if (services[needed]) started.add(needed)
    }
  }
  return Object.fromEntries(Object.entries(services).filter(([name]) => started.has(name)))
}
