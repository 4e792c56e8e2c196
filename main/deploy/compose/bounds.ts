// What a compose file doesn't get, however it asks for it: what belongs to other projects on the host, and files of this
// computer that no commit has. Power over the host is its author's to ask for.

import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join, posix, relative, resolve } from 'node:path'
import { parseAllDocuments } from 'yaml'
import { ComposeError, type ServiceDefinition } from './model'
import { realPathInside } from './repository-files'

/** Where the application keeps the files of all projects on a host, their variables among them. */
export const isKeptForProjects = (path: string): boolean => /\/\.plovin(?:\/|$)/.test(posix.normalize(path))

/** How a compose file names a container that isn't one of its services: "container:other-shop" */
const OTHER_CONTAINER = /^container:/

/** The service without other projects' containers. `onRefused` gets each entry that was taken out: "pid: container:other-shop" */
export function withinBounds(
  service: ServiceDefinition,
  onRefused: (entry: string) => void,
): ServiceDefinition {
  const allowed = { ...service }
  const drop = (key: string) => {
    delete allowed[key]
    onRefused(`${key}: ${service[key]}`)
  }
  for (const key of ['network_mode', 'pid', 'ipc']) {
    if (OTHER_CONTAINER.test(String(service[key]))) drop(key)
  }
  if ((service.external_links as string[] | undefined)?.length) drop('external_links')
  const volumesFrom = service.volumes_from
  if (Array.isArray(volumesFrom) && volumesFrom.some(entry => OTHER_CONTAINER.test(entry))) {
    allowed.volumes_from = volumesFrom.filter(entry => !OTHER_CONTAINER.test(entry))
    onRefused(`volumes_from: ${volumesFrom.filter(entry => OTHER_CONTAINER.test(entry)).join(', ')}`)
  }
  return allowed
}

/**
 * Throws when the compose file takes in a file that isn't in the repository. Compose would read other compose files, and files of
 * variables, from anywhere on this computer, and from the web.
 */
export async function checkIncluded(repo: string, file: string): Promise<void> {
  const checked = new Set<string>()

  /** `base` is the folder from which the paths in the file are meant. */
  async function check(path: string, base: string): Promise<void> {
    const key = `${base}\n${path}`
    if (checked.has(key)) return
    checked.add(key)

    /** The whole path of a file that is named in this one. */
    const resolveInside = (name: string): string => {
      const resolved = resolve(base, name)
      // With a variable in its name, nobody knows yet which file it will be.
      if (!name.includes('$') && realPathInside(repo, resolved) !== null) return resolved
      throw new ComposeError(`${relative(repo, path)} takes in ${name}, which isn’t in the repository.`, [
        'Only what is committed can be deployed: point it to a file inside the repository.',
      ])
    }

    const text = await readFile(path, 'utf8')
    for (const document of parseAllDocuments(text, { logLevel: 'silent', merge: true })) {
      const { include, services } = document.toJS() ?? {}
      for (const entry of [include ?? []].flat()) {
        const included: IncludeEntry = typeof entry === 'string' ? { path: entry } : (entry ?? {})
        const files = texts(included.path).map(resolveInside)
        const [folder = dirname(files[0] ?? path)] = texts(included.project_directory).map(resolveInside)
        for (const name of texts(included.env_file)) resolveInside(name)
        // Compose reads this one without being asked to.
        const variables = join(folder, '.env')
        if (existsSync(variables)) resolveInside(relative(base, variables))
        for (const file of files) await check(file, folder)
      }
      for (const service of Object.values<{ extends?: { file?: unknown } } | null>(services ?? {})) {
        const files = texts(service?.extends?.file).map(resolveInside)
        for (const file of files) await check(file, dirname(file))
      }
    }
  }

  await check(join(repo, file), dirname(join(repo, file)))
}

/** What a compose file takes in: each field is a path, or a list of paths. */
interface IncludeEntry {
  path?: unknown
  env_file?: unknown
  project_directory?: unknown
}

/** One text or a list of them, as a list. Whatever else a file has there is for Compose to refuse. */
const texts = (value: unknown): string[] => [value].flat().filter(entry => typeof entry === 'string')
