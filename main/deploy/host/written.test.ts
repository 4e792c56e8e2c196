/*
 * Checks how the output of `docker diff` becomes a list of stored files, and how such lists are
 * grouped, shown and compared. The first tests pass plain strings to pure functions. The last runs
 * the real shell command of `writtenOutside` against small scripts that take the place of `ssh`
 * and `docker`.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { loadConfig, setConfig } from '../../core/config'
import { placesOf, shownFiles, storedFiles, writtenOutside } from './written'

test('what customers have left is told from what programs write for themselves', () => {
  // A path counts as a folder only when another line lies directly below it. So `/uploads`, with
  // nothing below, passes for a file here.
  const diff = `C /app
C /app/data
A /app/data/shop.db
C /app/data/orders
A /app/data/orders/1.json
A /app/data/orders/2.json
C /app/.next
C /app/.next/cache
A /app/.next/cache/page.js
D /app/gone
C /etc
C /etc/hosts
C /root
A /root/.node_repl_history
C /tmp
A /tmp/upload
A /uploads
`
  const files = storedFiles(diff)
  expect(files).toEqual([
    '/app/data/shop.db',
    '/app/data/orders/1.json',
    '/app/data/orders/2.json',
    '/uploads',
  ])
  expect(shownFiles(files)).toBe('/app/data/shop.db, /app/data/orders (2 files), /uploads')
  expect(storedFiles('')).toEqual([])
})

test('what is stored in one more folder of the same kind is no other place', () => {
  // `/app/data/17` becomes `/app/data/#`, and the `#` at the end is cut off, which leaves
  // `/app/data`.
  const places = placesOf(['/app/data/17/a.png', '/app/data/2027-01-02/b.png', '/app/shop.db'])
  expect(places).toEqual(['/app', '/app/data'])
  expect(placesOf(['/app/data/18/a.png', '/app/data/x9/b.png', '/app/shop.db'])).toEqual(places)
  expect(placesOf(['/app/uploads/a.png'])).not.toEqual(places)
  // What is below a program's own folder is told apart, whatever that is called.
  const cache = '/opt/tomcat9/work/a.ser'
  // Only a `#` at the end is cut: `/opt/#/work` and `/opt/#/orders` stay two places.
  const orders = '/opt/tomcat9/orders/shop.db'
  expect(placesOf([cache, orders])).not.toEqual(placesOf([cache]))
})

test('a container that Docker can’t tell about isn’t taken for one without data', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'written-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const program = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    return join(folder, name)
  }
  // The loop leaves the last argument in `$last`, so the command meant for the host runs in a
  // local shell.
  setConfig(loadConfig({ PLOVIN_SSH_COMMAND: program('ssh', 'for last; do :; done; exec sh -c "$last"') }))
  // `docker diff` has no third argument and always fails here, so the answer to `docker container
  // inspect` decides.
  program(
    'docker',
    `case "$1 $3" in
"container kept") ;;
"container gone") echo 'Error response from daemon: No such container: gone' >&2; exit 1;;
"container away") echo 'Cannot connect to the Docker daemon at unix:///var/run/docker.sock.' >&2; exit 1;;
*) echo 'not implemented' >&2; exit 1
esac`,
  )
  const context = {
    host: { host: 'testhost', port: 22, user: 'ana', auth: 'agent', keyPath: null, passphrase: null },
    env: { PATH: `${folder}:${process.env.PATH}` },
    signal: new AbortController().signal,
    add: () => {},
  } as const
  await expect(writtenOutside(context, 'kept')).rejects.toThrow('not implemented')
  await expect(writtenOutside(context, 'away')).rejects.toThrow('docker diff away')
  // `grep` finds the message, which makes the exit code 0 with nothing printed.
  expect(await writtenOutside(context, 'gone')).toEqual([])
})
