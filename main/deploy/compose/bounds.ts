// What a compose file doesn't get, however it asks for it: what belongs to other projects on the host, and files of this
// computer that no commit has. Power over the host is its author's to ask for.

import { lstat, readFile } from 'node:fs/promises'
import { dirname, join, posix, resolve } from 'node:path'
import { parseDocument } from 'yaml'
import { ComposeError, type ServiceDefinition } from './model'
import { pathInside } from './repository-files'

/** Where the application keeps the files of all projects on a host, their variables among them. */
export const isKeptForProjects = (path: string): boolean => /\/\.plovin(?:\/|$)/.test(posix.normalize(path))

const OTHERS = /^container:/

/** The service without other projects' containers. `refuse` is told of each in the words of a compose file. */
export function withinBounds(service: ServiceDefinition, refuse: (what: string) => void): ServiceDefinition {
  const kept = { ...service }
  const drop = (key: string) => {
    delete kept[key]
    refuse(`${key}: ${service[key]}`)
  }
  for (const key of ['network_mode', 'pid', 'ipc']) if (OTHERS.test(String(service[key]))) drop(key)
  if ((service.external_links as string[] | undefined)?.length) drop('external_links')
  const from = service.volumes_from
  if (Array.isArray(from) && from.some(entry => OTHERS.test(entry))) {
    kept.volumes_from = from.filter(entry => !OTHERS.test(entry))
    refuse(`volumes_from: ${from.filter(entry => OTHERS.test(entry)).join(', ')}`)
  }
  return kept
}

/** Compose would take in other compose files, and files of variables, from anywhere on this computer. */
export async function checkIncluded(repo: string, file: string, seen = new Set<string>()): Promise<void> {
  const path = join(repo, file)
  if (seen.has(path) || !(await lstat(path).catch(() => null))?.isFile()) return
  seen.add(path)
  const model = parseDocument(await readFile(path, 'utf8'), { logLevel: 'silent', merge: true }).toJS()
  const texts = (value: unknown): string[] => [value].flat().filter(entry => typeof entry === 'string')
  const included = [model?.include].flat().flatMap(entry => {
    if (typeof entry !== 'object' || entry === null) return texts(entry)
    const { path, env_file, project_directory } = entry as Record<string, unknown>
    return [...texts(path), ...texts(env_file), ...texts(project_directory)]
  })
  const extended = Object.values<{ extends?: { file?: unknown } } | null>(model?.services ?? {}).flatMap(
    service => texts(service?.extends?.file),
  )
  for (const name of [...included, ...extended]) {
    const inside = name.includes('$') ? null : pathInside(repo, resolve(dirname(path), name))
    if (inside === null) {
      throw new ComposeError(`${file} takes in ${name}, which isn’t in the repository.`, [
        'Only what is committed can be deployed: point it to a file inside the repository.',
      ])
    }
    await checkIncluded(repo, inside, seen)
  }
}
