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
/** Changes are collected for so long, and then written together. */
const WRITE_MS = 1000

/** What is written to the file, in the order of its fields. Null before the start and after the end. */
let current: EcosystemStatus | null = null
/** While true, the file shows nothing of the user's projects. */
let isMaintenance = false
let writeTimer: NodeJS.Timeout | undefined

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
  writeTimer ??= setTimeout(write, WRITE_MS).unref()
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
  if (typeof patch.maintenance === 'boolean') isMaintenance = patch.maintenance
  current = patched(current, { ...patch }, isMaintenance)
}

function write(): void {
  clearTimeout(writeTimer)
  writeTimer = undefined
  if (!current) return
  const hiddenFields = isMaintenance ? { notifications: undefined, recent: undefined } : {}
  const status = { ...current, updatedAt: new Date().toISOString(), ...hiddenFields }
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
  const chosenDir = env.PLOVIN_ECOSYSTEM_DIR?.trim()
  return chosenDir || join(applicationDataDir(env), 'Plovin', 'ecosystem')
}

/** Where the user's applications keep their data. */
function applicationDataDir(env: NodeJS.ProcessEnv): string {
  const home = homedir()
  if (process.platform === 'win32') return env.LOCALAPPDATA ?? join(home, 'AppData', 'Local')
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support')
  return env.XDG_DATA_HOME || join(home, '.local', 'share')
}

/** The file that opens the application when it is started: its image or bundle, when it runs from one. */
export function executablePath(path: string, platform = process.platform, env = process.env): string {
  if (platform === 'linux' && env.APPIMAGE) return env.APPIMAGE
  const bundle = platform === 'darwin' ? path.indexOf('.app/') : -1
  return bundle < 0 ? path : path.slice(0, bundle + '.app'.length)
}
