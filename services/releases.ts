// The answer to "is there a new version?". This server publishes none, so the newest is the one that asks.

import { Hono } from 'hono'

/** As the application names itself: "PlovinArbenza/1.2.3 (darwin; arm64; primary)". */
const ASKER = /^PlovinArbenza\/(\d+\.\d+\.\d+[\w.+-]*) \((\w+); (\w+);/

const INSTALLERS: Record<string, { section: string; kind: string }> = {
  darwin: { section: 'mac', kind: 'zip' },
  win32: { section: 'windows', kind: 'exe' },
  linux: { section: 'linux', kind: process.env.APPIMAGE ? 'AppImage' : 'zip' },
}

export function releasesApp(): Hono {
  const app = new Hono()
  app.get('/:product/preview/version.json', c => {
    const [, version, platform = '', arch] = ASKER.exec(c.req.header('user-agent') ?? '') ?? []
    const installer = INSTALLERS[platform]
    if (!installer) return c.json({}, 404)
    const file = `plovin-arbenza-${version}-${arch}.${installer.kind}`
    return c.json({ [installer.section]: { current_version: file, beta_channel: file } })
  })
  return app
}
