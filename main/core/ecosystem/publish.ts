// Publishes how this application is doing in a folder that the maker's desktop applications share: one small file
// each, which the others read. Only the first instance writes it.

import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { EcosystemChannels } from '../bridge/ecosystem'
import { listen } from '../bridge/handlers'
import { shell } from '../shell'
import { type EcosystemPatch, type EcosystemStatus, patched, SLUG } from './status'

const MAX_BYTES = 256 * 1024
const WRITE_MS = 1000

/** As it stands in the file, with its fields in the file's order. */
let current: EcosystemStatus | null = null
let maintenance = false
let writing: NodeJS.Timeout | undefined

export function setupEcosystemState(): void {
  if (current) return
  const { app } = shell()
  current = {
    schema: 1,
    app: SLUG,
    version: app.version,
    executable: executablePath(app.exePath),
    status: 'running',
    lastOpenedAt: new Date().toISOString(),
    updatedAt: '',
    pid: process.pid,
    message: undefined,
    highlight: undefined,
    notifications: 0,
    recent: [],
  }
  listen(EcosystemChannels.update, (from, patch) => {
    if (from.isAlive() && patch && typeof patch === 'object') updateEcosystem(patch)
  })
  app.on('ready', write)
  app.on('will-quit', () => {
    current = { ...current!, status: 'stopped', pid: undefined, message: undefined }
    write()
    current = null
  })
}

/** Changes that come within a second are written together. */
function updateEcosystem(patch: EcosystemPatch): void {
  apply(patch)
  writing ??= setTimeout(write, WRITE_MS).unref()
}

/** Signing in or out never leaves the previous account's runs in the file. */
export function clearAccountData(): void {
  apply({
    status: 'running',
    message: null,
    highlight: null,
    notifications: 0,
    recent: [],
    maintenance: false,
  })
  write()
}

function apply(patch: EcosystemPatch): void {
  if (!current) return
  if (typeof patch.maintenance === 'boolean') maintenance = patch.maintenance
  current = patched(current, { ...patch }, maintenance)
}

function write(): void {
  clearTimeout(writing)
  writing = undefined
  if (!current) return
  const hidden = maintenance ? { notifications: undefined, recent: undefined } : {}
  const status = { ...current, updatedAt: new Date().toISOString(), ...hidden }
  const content = `${JSON.stringify(status, null, 2)}\n`
  if (Buffer.byteLength(content) > MAX_BYTES) {
    console.warn('[ecosystem] estado acima de 256 KiB; publicação ignorada')
    return
  }
  const file = join(ecosystemDir(), 'apps', `${SLUG}.json`)
  try {
    mkdirSync(dirname(file), { recursive: true })
    replaceFile(file, content, { flush: false })
  } catch (error) {
    console.warn('[ecosystem] não foi possível publicar o estado', error)
  }
}

function ecosystemDir(): string {
  const { env } = process
  const own = env.PLOVIN_ECOSYSTEM_DIR?.trim()
  if (own) return own
  const home = homedir()
  const data: Partial<Record<NodeJS.Platform, string>> = {
    win32: env.LOCALAPPDATA ?? join(home, 'AppData', 'Local'),
    darwin: join(home, 'Library', 'Application Support'),
  }
  const shared = data[process.platform] ?? (env.XDG_DATA_HOME || join(home, '.local', 'share'))
  return join(shared, 'Plovin', 'ecosystem')
}

/** What to start to open the application: its image or bundle, when it runs from one. */
export function executablePath(path: string, platform = process.platform, env = process.env): string {
  if (platform === 'linux' && env.APPIMAGE) return env.APPIMAGE
  const bundle = platform === 'darwin' ? path.indexOf('.app/') : -1
  return bundle < 0 ? path : path.slice(0, bundle + '.app'.length)
}
