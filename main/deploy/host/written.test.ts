import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { loadConfig, setConfig } from '../../core/config'
import { shownFiles, storedFiles, writtenOutside } from './written'

test('what customers have left is told from what programs write for themselves', () => {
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

test('a container that Docker can’t tell about isn’t taken for one without data', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'written-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const program = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    return join(folder, name)
  }
  setConfig(loadConfig({ PLOVIN_SSH_COMMAND: program('ssh', 'for last; do :; done; exec sh -c "$last"') }))
  program('docker', '[ "$1 $3" = "container kept" ] || { echo "not implemented" >&2; exit 1; }')
  const context = {
    host: { host: 'testhost', port: 22, user: 'ana', auth: 'agent', keyPath: null, passphrase: null },
    env: { PATH: `${folder}:${process.env.PATH}` },
    signal: new AbortController().signal,
    add: () => {},
  } as const
  await expect(writtenOutside(context, 'kept')).rejects.toThrow('not implemented')
  expect(await writtenOutside(context, 'gone')).toEqual([])
})
