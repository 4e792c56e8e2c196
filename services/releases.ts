// The answer to "is there a new version?": the releases in the server's own folder, if whoever runs it has put any
// there. Without, the newest version is the one that asks.

import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { Hono } from 'hono'
import type { House } from './house'

/** As the application names itself: "PlovinArbenza/1.2.3 (darwin; arm64; primary)". */
const ASKER = /^PlovinArbenza\/(\d+\.\d+\.\d+(?:[A-Za-z.+-][\w.+-]*)?) \((\w+); (\w+);/

const INSTALLERS: Record<string, { section: string; kind: string }> = {
  darwin: { section: 'mac', kind: 'zip' },
  win32: { section: 'windows', kind: 'exe' },
  linux: { section: 'linux', kind: 'zip' },
}

const TYPES: Record<string, string> = { json: 'application/json', zip: 'application/zip' }

export function releasesApp({ folder }: Pick<House, 'folder'>): Hono {
  const app = new Hono()
  app.get('/:product/:channel/:file', async (c, next) => {
    const names = [c.req.param('product'), c.req.param('channel'), c.req.param('file')]
    // Neither hidden files nor ways out of the folder.
    if (!names.every(name => /^[A-Za-z\d][\w.+-]*$/.test(name))) return next()
    const path = join(folder, 'releases', ...names)
    const found = await stat(path).catch(() => null)
    if (!found?.isFile()) return next()
    const type = TYPES[names[2]!.split('.').at(-1)!] ?? 'application/octet-stream'
    const headers = { 'content-type': type, 'content-length': String(found.size) }
    if (c.req.method === 'HEAD') return c.body(null, 200, headers)
    return c.body(Readable.toWeb(createReadStream(path)) as ReadableStream, 200, headers)
  })
  app.get('/:product/preview/version.json', c => {
    const [, version, platform = '', arch] = ASKER.exec(c.req.header('user-agent') ?? '') ?? []
    const installer = INSTALLERS[platform]
    if (!installer) return c.json({}, 404)
    const file = `plovin-arbenza-${version}-${arch}.${installer.kind}`
    return c.json({ [installer.section]: { current_version: file, beta_channel: file } })
  })
  return app
}
