// What a container has stored where no volume keeps it: the next version would start without it.

import { shellQuoted } from '../../core/process'
import { tail } from '../steps/text'
import { onHost } from './on-host'

/** What programs write for themselves, and make anew. */
const FOR_ITSELF =
  /^\/(?:tmp|run|proc|sys|dev|etc|var\/(?:run|tmp|log|cache|lock|lib\/(?:apt|dpkg|nginx)))(?:\/|$)|\/(?:\.?cache|te?mp|logs?|__pycache__|node_modules|\.next|\.nuxt|\.npm|\.yarn|\.config|\.local|\.pm2|framework|pids|sockets)\/|\.(?:pid|sock|lock|log|pyc|swp)$|\/\.(?:\w+_history|node_repl_history|wget-hsts)$/

const MOST_LOOKED_AT = 40

/** The files, as `docker diff` lists them. Its folders are there for what has changed in them. */
export function storedFiles(diff: string): string[] {
  const changed = diff
    .split('\n')
    .filter(line => /^[ACD] \//.test(line))
    .map(line => ({ isThere: line[0] !== 'D', path: line.slice(2) }))
  const folders = new Set(changed.map(({ path }) => path.slice(0, path.lastIndexOf('/'))))
  return changed
    .filter(({ isThere, path }) => isThere && !folders.has(path) && !FOR_ITSELF.test(path))
    .map(({ path }) => path)
}

/** Throws where the host or its Docker can't tell. Empty also for a container that is gone. */
export async function writtenOutside(
  context: Parameters<typeof onHost>[0],
  container: string,
): Promise<string[]> {
  const name = shellQuoted(container)
  const testGone = `docker container inspect ${name} 2>&1 >/dev/null | grep -qi 'no such container'`
  const diff = `docker diff ${name} || ${testGone}`
  const { code, stdout, stderr } = await onHost(context, diff, { echo: false })
  if (code !== 0) throw new Error(`docker diff ${container}: ${tail(stderr, 1)}`)
  const files = storedFiles(stdout)
  if (!files.length) return []
  // A folder that a program has made at its start is no data. Only the head of each tells what it is.
  const looked = files.slice(0, MOST_LOOKED_AT)
  const type = `docker cp ${name}:"$path" - 2>/dev/null | dd bs=1 skip=156 count=1 2>/dev/null`
  const look = `while IFS= read -r path; do [ "$(${type})" = 5 ] || echo "$path"; done`
  const input = `${looked.join('\n')}\n`
  const found = await onHost(context, look, { echo: false, input })
  return [...found.stdout.split('\n').filter(Boolean), ...files.slice(MOST_LOOKED_AT)]
}

/** Those that no other container has. Without this one, nobody would find them again. Throws where that can't be told. */
export async function ownVolumes(
  context: Parameters<typeof onHost>[0],
  container: string,
): Promise<string[]> {
  const volumes = `{{range .Mounts}}{{if eq .Type "volume"}}{{println .Name}}{{end}}{{end}}`
  const look = `all=$(docker container inspect --format '${volumes}' ${shellQuoted(container)}) || exit 1
for volume in $all; do [ "$(docker ps -aq --filter volume="$volume" | wc -l)" -gt 1 ] || echo "$volume"; done`
  const { code, stdout, stderr } = await onHost(context, look, { echo: false })
  if (code !== 0) throw new Error(`docker inspect ${container}: ${tail(stderr, 1)}`)
  return stdout.split('\n').filter(Boolean)
}

const folderOf = (path: string) => path.slice(0, path.lastIndexOf('/')) || '/'

/** Orders and days may have folders of their own: another number is no other place. */
const placeOf = (path: string): string =>
  folderOf(path)
    .replace(/[^/]*\d[^/]*/g, '#')
    .replace(/(?:\/#)+$/, '') || '/'

/** Where it is stored. */
export const placesOf = (files: readonly string[]): string[] => [...new Set(files.map(placeOf))].sort()

/** "/app/data (12 files), /app/shop.db" */
export function shownFiles(files: readonly string[]): string {
  const all = [...new Set(files.map(folderOf))].map(folder => {
    const inside = files.filter(path => folderOf(path) === folder)
    return inside.length === 1 ? inside[0] : `${folder} (${inside.length} files)`
  })
  return all.length > 3 ? `${all.slice(0, 3).join(', ')} and ${all.length - 3} more places` : all.join(', ')
}
