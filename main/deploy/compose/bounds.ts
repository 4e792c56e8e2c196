// What a compose file doesn't get on a host that it shares with others, however it asks for it: power over the host, what
// belongs to other projects there, and files of this computer that no commit has.

import { lstat, readFile } from 'node:fs/promises'
import { dirname, join, posix, resolve } from 'node:path'
import { parseDocument } from 'yaml'
import { ComposeError, type ServiceDefinition } from './model'
import { pathInside } from './repository-files'

/** Whoever writes there, or reads what is there, has the host, or the passwords of its other projects. */
const HOSTS_OWN = [
  /^\/(?:var(?:\/(?:run|lib))?|run|etc|root|home(?:\/[^/]+)?|usr|Users(?:\/[^/]+)?)?$/,
  /^\/(?:proc|sys|dev|boot|var\/lib\/(?:docker|containerd))(?:\/|$)/,
  /^\/etc\/(?:shadow|sudoers|ssh|cron|systemd|docker)/,
  /\/(?:\.plovin|\.ssh|\.docker)(?:\/|$)/,
  /\/(?:docker|containerd|podman)[^/]*\.sock$/,
]

export const isHostsOwn = (path: string): boolean => {
  const place = posix.normalize(path).replace(/(?<=.)\/+$/, '')
  return HOSTS_OWN.some(pattern => pattern.test(place))
}

const CAPABILITIES = /^(?:CAP_)?(?:ALL|SYS_(?:ADMIN|MODULE|PTRACE|RAWIO|BOOT)|DAC_READ_SEARCH|BPF)$/i
const DISKS = /^\/dev\/*(?:$|(?:[shv]d|xvd|nvme|dm-|md|loop|mapper|disk|mem|kmem|port))/
const OTHERS = /^container:/

/** The service without it. `refuse` is told of each in the words of a compose file. */
export function withinBounds(service: ServiceDefinition, refuse: (what: string) => void): ServiceDefinition {
  const kept = { ...service }
  const drop = (key: string, what = `${key}: ${service[key]}`) => {
    delete kept[key]
    refuse(what)
  }
  const filter = (key: string, isRefused: (entry: string) => boolean) => {
    const all = service[key]
    if (!Array.isArray(all)) return
    const textOf = (entry: unknown) =>
      typeof entry === 'string' ? entry : String((entry as { source?: string }).source)
    const refused = all.filter(entry => isRefused(textOf(entry)))
    if (!refused.length) return
    kept[key] = all.filter(entry => !refused.includes(entry))
    refuse(`${key}: ${refused.map(textOf).join(', ')}`)
  }
  if (service.privileged) drop('privileged')
  for (const key of ['network_mode', 'pid', 'ipc']) {
    const mode = String(service[key])
    if (OTHERS.test(mode) || (key === 'pid' && mode === 'host')) drop(key)
  }
  for (const key of ['external_links', 'device_cgroup_rules'])
    if ((service[key] as string[] | undefined)?.length) drop(key)
  filter('volumes_from', entry => OTHERS.test(entry))
  filter('cap_add', entry => CAPABILITIES.test(entry))
  filter('devices', entry => DISKS.test(entry))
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
