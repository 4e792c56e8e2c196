// Finds a desktop application on this machine: where it is, which version it has, and where its MCP server is.

import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { ConnectorApp } from '../../../common/connections'
import { answersAt } from '../../core/answers-at'
import { appCandidates, fileVersionQuery, firstExisting, resourcesDir, shortVersion } from '../../core/apps'
import { config } from '../../core/config'
import { OS, thisMachine } from '../../core/platform'
import { firstNonEmpty, run, tildify } from '../../core/process'
import type { LocalApp, StdioServer } from './apps'
import { isRunning } from './launch'

const QUERY_MS = 5000
const WINDOWS_QUERY_MS = 10_000

/**
 * Where the application is installed. Null when it can't be found. On macOS, Spotlight also knows those in unusual folders,
 * unless the configuration names the one folder that counts.
 */
export async function findApp({ app, bundleId }: Pick<LocalApp, 'app' | 'bundleId'>): Promise<string | null> {
  const installedAt = firstExisting(appCandidates(app, thisMachine(), config()))
  if (installedAt || !bundleId || OS.family !== 'mac' || !config().systemApps) return installedAt
  const query = `kMDItemCFBundleIdentifier == '${bundleId}'`
  const { code, stdout } = await run('/usr/bin/mdfind', [query], { timeoutMs: QUERY_MS })
  return (code === 0 && firstNonEmpty(stdout)) || null
}

/** The state of an application on this machine. `knownPath` saves the search when the caller knows the result: null is "not found". */
export async function inspectApp(app: LocalApp, knownPath?: string | null): Promise<ConnectorApp> {
  const path = knownPath === undefined ? await findApp(app) : knownPath
  const [version, running] = await Promise.all([
    path && appVersion(path),
    isRunning(app.app.process[OS.family]),
  ])
  return {
    name: app.appName,
    installed: path !== null,
    version: version || null,
    path: path && tildify(path),
    running,
    account: null,
    document: null,
    downloadUrl: app.downloadUrl,
  }
}

async function appVersion(path: string): Promise<string | null> {
  if (OS.family === 'linux') return null
  if (OS.family === 'windows') {
    const { file, args } = fileVersionQuery(path, thisMachine())
    const { code, stdout } = await run(file, args, { timeoutMs: WINDOWS_QUERY_MS, windowsHide: true })
    return code === 0 ? shortVersion(stdout) : null
  }
  const args = ['-extract', 'CFBundleShortVersionString', 'raw', join(path, 'Contents/Info.plist')]
  const { code, stdout } = await run('/usr/bin/plutil', args, { timeoutMs: QUERY_MS })
  return (code === 0 && firstNonEmpty(stdout)) || null
}

/** The server's program for this processor, or else the first one that the application has. Null when it has none. */
export async function serverPath(
  { dir, prefix }: Pick<StdioServer, 'dir' | 'prefix'>,
  app: string,
  arch: string = process.arch,
): Promise<string | null> {
  const folder = join(resourcesDir(app, OS.family), dir)
  const names = (await readdir(folder).catch(() => [])).filter(name => name.startsWith(prefix)).sort()
  const processorNames = arch === 'arm64' ? /arm64|aarch64/ : /x64|amd64|x86_64/
  const name = names.find(each => processorNames.test(each)) ?? names[0]
  return name ? join(folder, name) : null
}

/** Whether something accepts connections at the address. */
export function listening(address: string): Promise<boolean> {
  const { hostname, port, protocol } = new URL(address)
  const host = hostname.replace(/^\[|\]$/g, '')
  return answersAt({ host, port: Number(port) || (protocol === 'https:' ? 443 : 80) })
}
