// The answer to "is there a new version?": the releases that the server's operator has put into its folder. Without
// any, the application hears that its own version is the newest.

import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { Hono } from 'hono'
import type { House } from './house'

/**
 * Reads version, system and processor from what the application sends: "PlovinArbenza/1.2.3 (darwin; arm64; primary)".
 */
const USER_AGENT = /^PlovinArbenza\/(\d+\.\d+\.\d+(?:[A-Za-z.+-][\w.+-]*)?) \((\w+); (\w+);/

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
    // Names like ".keys" or ".." could lead to hidden files or out of the folder.
    if (!names.every(name => /^[A-Za-z\d][\w.+-]*$/.test(name))) return next()
    const path = join(folder, 'releases', ...names)
    const stats = await stat(path).catch(() => null)
    if (!stats?.isFile()) return next()

    const type = TYPES[names[2]!.split('.').at(-1)!] ?? 'application/octet-stream'
    const headers = { 'content-type': type, 'content-length': String(stats.size) }
    if (c.req.method === 'HEAD') return c.body(null, 200, headers)
    return c.body(Readable.toWeb(createReadStream(path)) as ReadableStream, 200, headers)
  })

  // Only reached when the operator has put no such file into the folder.
  app.get('/:product/preview/version.json', c => {
    const [, version, platform = '', arch] = USER_AGENT.exec(c.req.header('user-agent') ?? '') ?? []
    const installer = INSTALLERS[platform]
    if (!installer) return c.json({}, 404)
    const file = `plovin-arbenza-${version}-${arch}.${installer.kind}`
    return c.json({ [installer.section]: { current_version: file, beta_channel: file } })
  })
  return app
}
