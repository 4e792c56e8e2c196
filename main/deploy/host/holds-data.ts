// Versions share what a product stores, and for a moment two of them run side by side. A database in the product's own image
// can't stand that: a second one doesn't start, or ruins the files. Whether there is one isn't guessed from the image, but seen
// at what runs.

import { shellQuoted } from '../../core/process'
import { askDocker } from './ask-docker'
import type { onHost } from './on-host'
import { isStoredAt } from './stored-paths'

/** Names of the databases' programs. Not all of them notice that another one works on the same files. */
const DATABASES =
  /^(?:postgres|postmaster|mysqld|mariadbd|mongod|redis-server|valkey-server|keydb-server|dragonfly|influxd|clickhouse-serv|cockroach|arangod|neo4j|couchdb|surreal|rethinkdb|firebird|orientdb)$/

/** How many times the locks are looked at. */
const SAMPLES = 4

/** Ends the sentence "Docker can't tell …". */
const SUBJECT = 'what works on the stored data'

/**
 * A script that prints the container's processes, its mounts, and several times the host's locks, each part ending with a line
 * "#". A lock that a program only takes to write is gone in a moment, and so isn't in all samples.
 */
const lookScript = (container: string): string => {
  const name = shellQuoted(container)
  const sample = Array.from({ length: SAMPLES }, () => `cat /proc/locks; echo '#'`).join('; sleep 0.2; ')
  return `docker top ${name} -eo pid,comm || exit 1
echo '#'
cat /proc/"$(docker inspect --format '{{.State.Pid}}' ${name})"/mountinfo 2>/dev/null
echo '#'
${sample}`
}

/**
 * Answers what has the stored data for itself: "postgres", "a lock on it". A container that keeps restarting is taken for one that has
 * it, and the answer says so. Null: nothing, or nobody can tell. Throws while Docker doesn't respond: a moment later it may start a second
 * database.
 */
export async function holdsData(
  context: Parameters<typeof onHost>[0],
  container: string,
): Promise<string | null> {
  const mounts = `docker inspect --format '{{println .State.Restarting}}{{range .Mounts}}{{if .RW}}{{println .Destination}}{{end}}{{end}}' ${shellQuoted(container)}`
  const { stdout } = await askDocker(context, mounts, SUBJECT)
  const stored = stdout.split('\n').filter(isStoredAt)
  if (!stored.length) return null
  // Between two starts, none of its programs is to be seen, and its database would come to the data again and again.
  if (stdout.startsWith('true')) return 'nobody can tell while it keeps restarting'
  const looked = await askDocker(context, lookScript(container), SUBJECT)
  return looked.code === 0 ? holderIn(looked.stdout, stored) : null
}

/** Reads what `lookScript` prints. `stored` are the folders of the container with the stored data. */
export function holderIn(output: string, stored: readonly string[]): string | null {
  const [processes = [], mounts = [], ...samples] = output.split(/^#\n/m).map(part => part.split('\n'))
  const running = processes.flatMap(line => {
    const [, pid = '', name = ''] = /^\s*(\d+)\s+(\S+)/.exec(line) ?? []
    return pid ? [{ pid, name }] : []
  })
  const database = running.find(({ name }) => DATABASES.test(name))
  if (database) return database.name

  const devices = new Set(
    mounts.flatMap(line => {
      // "36 35 98:0 /volumes/data /var/lib/app rw …": the third is the device, the fifth the place in the container.
      const [, , device = '', , place = ''] = line.split(' ')
      return stored.includes(place) ? [device] : []
    }),
  )
  /** The container's locks on files of these devices, as "7506 2261169". */
  const locksIn = (lines: readonly string[]) =>
    lines
      .flatMap(line => writeLock(line) ?? [])
      .filter(({ pid, device }) => devices.has(device) && running.some(one => one.pid === pid))
      .map(({ pid, file }) => `${pid} ${file}`)
  const [firstLocks = [], ...laterLocks] = samples.filter(lines => lines.some(Boolean)).map(locksIn)
  const isHeld = firstLocks.some(lock => laterLocks.every(locks => locks.includes(lock)))
  return laterLocks.length && isHeld ? 'a lock on it' : null
}

/** Reads a line like "1: POSIX  ADVISORY  WRITE 7506 fe:00:2261169 0 EOF". Null: it is no lock for writing. */
function writeLock(line: string) {
  const [, pid, major = '', minor = '', file] =
    /^\d+: \w+\s+\w+\s+WRITE (\d+) ([\da-f]+):([\da-f]+):(\d+) /.exec(line) ?? []
  if (!pid) return null
  return { pid, device: [major, minor].map(part => Number.parseInt(part, 16)).join(':'), file }
}
