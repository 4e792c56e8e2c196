// What a container has stored where no volume keeps it: the next version would start without it.

import { shellQuoted } from '../../core/process'
import { tail } from '../steps/text'
import { onHost } from './on-host'

/** Files that programs write for themselves and can make anew, such as caches and logs. */
const NO_DATA =
  /^\/(?:tmp|run|proc|sys|dev|etc|var\/(?:run|tmp|log|cache|lock|lib\/(?:apt|dpkg|nginx)))(?:\/|$)|\/(?:\.?cache|te?mp|logs?|__pycache__|node_modules|\.next|\.nuxt|\.npm|\.yarn|\.config|\.local|\.pm2|framework|pids|sockets)\/|\.(?:pid|sock|lock|log|pyc|swp)$|\/\.(?:\w+_history|node_repl_history|wget-hsts)$/

/** So many files are looked at more closely, to find out which of them are folders. */
const MOST_LOOKED_AT = 40

/**
 * The files with data out of the list that `docker diff` prints, as "A /app/shop.db". The list also has each folder in which
 * something has changed.
 */
export function storedFiles(diff: string): string[] {
  const changed = diff
    .split('\n')
    .filter(line => /^[ACD] \//.test(line))
    .map(line => ({ isThere: line[0] !== 'D', path: line.slice(2) }))
  const folders = new Set(changed.map(({ path }) => path.slice(0, path.lastIndexOf('/'))))
  return changed
    .filter(({ isThere, path }) => isThere && !folders.has(path) && !NO_DATA.test(path))
    .map(({ path }) => path)
}

/** The files that a container has stored outside of its volumes. Empty also when it is gone. Throws when the host can't tell. */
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

  // An empty folder that a program has made at its start is no data. `docker cp` answers an archive, whose head has the type at
  // byte 156: "5" is a folder.
  const type = `docker cp ${name}:"$path" - 2>/dev/null | dd bs=1 skip=156 count=1 2>/dev/null`
  const look = `while IFS= read -r path; do [ "$(${type})" = 5 ] || echo "$path"; done`
  const input = `${files.slice(0, MOST_LOOKED_AT).join('\n')}\n`
  const looked = await onHost(context, look, { echo: false, input })
  return [...looked.stdout.split('\n').filter(Boolean), ...files.slice(MOST_LOOKED_AT)]
}

/**
 * The volumes that no other container has: without this one, nobody would find them again. Throws when the host can't tell.
 */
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

/**
 * The folder of a file. Each order or day may have a folder of its own, so folders that differ in a number alone count as one.
 */
const placeOf = (path: string): string =>
  folderOf(path)
    .replace(/[^/]*\d[^/]*/g, '#')
    .replace(/(?:\/#)+$/, '') || '/'

/** The folders in which the files lie, for comparing two lists. */
export const placesOf = (files: readonly string[]): string[] => [...new Set(files.map(placeOf))].sort()

/** "/app/data (12 files), /app/shop.db" */
export function shownFiles(files: readonly string[]): string {
  const all = [...new Set(files.map(folderOf))].map(folder => {
    const inside = files.filter(path => folderOf(path) === folder)
    return inside.length === 1 ? inside[0] : `${folder} (${inside.length} files)`
  })
  return all.length > 3 ? `${all.slice(0, 3).join(', ')} and ${all.length - 3} more places` : all.join(', ')
}
