// Versions share what a product stores, and for a moment two of them run side by side. A database in the product's own image can't stand
// that: a second one doesn't start, or ruins the files. Whether there is one isn't guessed from the image, but seen at what runs.

import { shellQuoted } from '../../core/process'
import { askDocker } from './ask-docker'
import type { onHost } from './on-host'
import { isStoredAt } from './stored-paths'

/** Some of them don't notice that another one is at the same files. */
const DATABASES =
  /^(?:postgres|postmaster|mysqld|mariadbd|mongod|redis-server|valkey-server|keydb-server|dragonfly|influxd|clickhouse-serv|cockroach|arangod|neo4j|couchdb|surreal|rethinkdb|firebird|orientdb)$/

const SAMPLES = 4

const UNTOLD = 'what works on the stored data'

/** Processes, mounts and locks, each part ending with a line "#". A lock that a program only takes to write is gone in a moment. */
const look = (container: string): string => {
  const name = shellQuoted(container)
  const sample = Array.from({ length: SAMPLES }, () => `cat /proc/locks; echo '#'`).join('; sleep 0.2; ')
  return `docker top ${name} -eo pid,comm || exit 1
echo '#'
cat /proc/"$(docker inspect --format '{{.State.Pid}}' ${name})"/mountinfo 2>/dev/null
echo '#'
${sample}`
}

/**
 * Answers what has the stored data for itself: "postgres", "a lock on it". Null: nothing, or nobody can tell. Throws while Docker doesn't
 * respond: a moment later it may start a second database.
 */
export async function holdsData(
  context: Parameters<typeof onHost>[0],
  container: string,
): Promise<string | null> {
  const mounts = `docker inspect --format '{{println .State.Restarting}}{{range .Mounts}}{{if .RW}}{{println .Destination}}{{end}}{{end}}' ${shellQuoted(container)}`
  const { stdout } = await askDocker(context, mounts, UNTOLD)
  const stored = stdout.split('\n').filter(isStoredAt)
  if (!stored.length) return null
  // Between two starts nothing of it is to be seen, and its database would come to the data again and again.
  if (stdout.startsWith('true')) return 'nobody can tell while it keeps restarting'
  const { code, stdout: seen } = await askDocker(context, look(container), UNTOLD)
  return code === 0 ? holderIn(seen, stored) : null
}

export function holderIn(seen: string, stored: readonly string[]): string | null {
  const [processes = [], mounted = [], ...samples] = seen.split(/^#\n/m).map(part => part.split('\n'))
  const running = processes.flatMap(line => {
    const [, pid = '', name = ''] = /^\s*(\d+)\s+(\S+)/.exec(line) ?? []
    return pid ? [{ pid, name }] : []
  })
  const database = running.find(({ name }) => DATABASES.test(name))
  if (database) return database.name
  const devices = new Set(
    mounted.flatMap(line => {
      const [, , device = '', , place = ''] = line.split(' ')
      return stored.includes(place) ? [device] : []
    }),
  )
  const held = samples
    .filter(lines => lines.some(Boolean))
    .map(lines => lines.flatMap(line => writeLock(line) ?? []))
    .map(locks =>
      locks.flatMap(({ pid, device, file }) =>
        devices.has(device) && running.some(one => one.pid === pid) ? [`${pid} ${file}`] : [],
      ),
    )
  const [first = [], ...later] = held
  return later.length && first.some(lock => later.every(locks => locks.includes(lock)))
    ? 'a lock on it'
    : null
}

/** "1: POSIX  ADVISORY  WRITE 7506 fe:00:2261169 0 EOF" */
function writeLock(line: string) {
  const [, pid, major = '', minor = '', file] =
    /^\d+: \w+\s+\w+\s+WRITE (\d+) ([\da-f]+):([\da-f]+):(\d+) /.exec(line) ?? []
  if (!pid) return null
  return { pid, device: [major, minor].map(part => Number.parseInt(part, 16)).join(':'), file }
}
