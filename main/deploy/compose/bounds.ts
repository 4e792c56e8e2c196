// What a compose file doesn't get, however it asks for it: what belongs to other projects on the host, and files of this
// computer that no commit has. Power over the host is its author's to ask for.

import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join, posix, relative, resolve } from 'node:path'
import { parseAllDocuments } from 'yaml'
import { ComposeError, type ServiceDefinition } from './model'
import { committed } from './repository-files'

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
  for (const key of ['network_mode', 'pid', 'ipc']) {
    if (OTHERS.test(String(service[key]))) drop(key)
  }
  if ((service.external_links as string[] | undefined)?.length) drop('external_links')
  const from = service.volumes_from
  if (Array.isArray(from) && from.some(entry => OTHERS.test(entry))) {
    kept.volumes_from = from.filter(entry => !OTHERS.test(entry))
    refuse(`volumes_from: ${from.filter(entry => OTHERS.test(entry)).join(', ')}`)
  }
  return kept
}

/** Compose would take in other compose files, and files of variables, from anywhere on this computer, and from the web. */
export async function checkIncluded(repo: string, file: string): Promise<void> {
  const seen = new Set<string>()
  /** `base`: where the paths in the file begin. */
  async function check(path: string, base: string): Promise<void> {
    if (seen.has(`${base}\n${path}`)) return
    seen.add(`${base}\n${path}`)
    const place = (name: string): string => {
      const found = resolve(base, name)
      if (!name.includes('$') && committed(repo, found) !== null) return found
      throw new ComposeError(`${relative(repo, path)} takes in ${name}, which isn’t in the repository.`, [
        'Only what is committed can be deployed: point it to a file inside the repository.',
      ])
    }
    const text = await readFile(path, 'utf8')
    for (const document of parseAllDocuments(text, { logLevel: 'silent', merge: true })) {
      const { include, services } = document.toJS() ?? {}
      for (const entry of [include ?? []].flat()) {
        const {
          path: own,
          env_file,
          project_directory,
        } = typeof entry === 'string' ? { path: entry } : (entry ?? {})
        const files = texts(own).map(place)
        const [folder = dirname(files[0] ?? path)] = texts(project_directory).map(place)
        for (const name of texts(env_file)) place(name)
        if (existsSync(join(folder, '.env'))) place(relative(base, join(folder, '.env')))
        for (const file of files) await check(file, folder)
      }
      for (const service of Object.values<{ extends?: { file?: unknown } } | null>(services ?? {})) {
        for (const file of texts(service?.extends?.file).map(place)) await check(file, dirname(file))
      }
    }
  }
  await check(join(repo, file), dirname(join(repo, file)))
}

const texts = (value: unknown): string[] => [value].flat().filter(entry => typeof entry === 'string')
