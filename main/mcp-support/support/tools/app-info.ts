// Describes the application, the computer that it runs on, and the signed-in user: what a support person wants to know first.

import os from 'node:os'
import { config } from '../../../core/config'
import { liveChildren } from '../../../core/process'
import { shell } from '../../../core/shell'
import { within } from '../../../core/time-limit'
import { activeWorkspaceId, connectivity, getIdToken, selectedWorkspaceId } from '../../../session'
import { status as mcpStatus } from '../../mcp-server/server'

/**
 * Bounds only the profile request in `accountInfo`. Getting the token before it isn't under this
 * limit.
 */
const ACCOUNT_TIMEOUT_MS = 8000

/**
 * Counts in units of 1,048,576 bytes and keeps one decimal: 1,600,000 bytes are 1.526 units, so
 * 15.26 is rounded to 15 and gives 1.5. Callers that have kilobytes multiply by 1024 first.
 */
export const megabytes = (bytes: number): number => Math.round((bytes / 1_048_576) * 10) / 10

/** Some facts can't be read on every system. Then the default stands in their place, and the others are told all the same. */
function readOr<T>(read: () => T, otherwise: T): T {
  // `read` has to be synchronous. A promise that rejects later would get past this `catch`.
  try {
    return read()
  } catch {
    return otherwise
  }
}

/**
 * Gathers everything afresh for each call. Only the process list and the account are waited for,
 * and `signal` reaches only the account request.
 */
export async function appInfo(signal: AbortSignal) {
  const { app, system } = shell()
  // The two waits run side by side. A process list that rejects becomes an empty one, and
  // `accountInfo` reports its failures in an `error` field, so neither of them costs the support
  // person the other facts.
  const [processes, account] = await Promise.all([system.processes().catch(() => []), accountInfo(signal)])
  const versions = readOr(() => system.versions(), { browser: null, scriptEngine: null })
  const { locale, systemLocale, languages } = readOr(() => system.locale(), {
    locale: null,
    systemLocale: null,
    languages: [],
  })

  const memory = process.memoryUsage()
  // `since` and `nextCheckAt` are times in milliseconds, which `time` turns into ISO text below. A
  // null `nextCheckAt` is kept apart there, because `new Date(null)` would show it as the start of
  // 1970.
  const { online, since, nextCheckAt, checking } = connectivity()
  const { accountsUrl, pipelineApiUrl, testMode } = config()
  const time = (ms: number) => new Date(ms).toISOString()

  // `||` also replaces an empty text, as for a missing name or version, while `??` replaces only
  // null and undefined.
  return {
    app: {
      name: app.name || 'Plovin Arbenza',
      version: app.version || '0.0.0',
      isPackaged: app.isPackaged,
      testMode,
      pid: process.pid,
      uptimeSeconds: Math.round(process.uptime()),
    },
    runtime: {
      shell: app.shellVersion || null,
      node: process.versions.node,
      browser: versions.browser,
      scriptEngine: versions.scriptEngine ?? process.versions.v8,
    },
    os: {
      platform: process.platform,
      arch: process.arch,
      type: readOr(os.type, ''),
      release: readOr(os.release, ''),
      version: readOr<string | null>(os.version, null),
      cpus: readOr(() => ({ count: os.cpus().length, model: os.cpus()[0]?.model ?? null }), null),
      totalMemoryMb: megabytes(os.totalmem()),
      freeMemoryMb: megabytes(os.freemem()),
      uptimeSeconds: readOr(() => Math.round(os.uptime()), null),
    },
    locale: {
      locale,
      systemLocale,
      preferredLanguages: languages,
      processes: processes.length,
      workingSetMb: processes.length
        ? megabytes(processes.reduce((sum, each) => sum + (each.workingSetKb ?? 0), 0) * 1024)
        : null,
      timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone ?? null,
    },
    memory: {
      rssMb: megabytes(memory.rss),
      heapUsedMb: megabytes(memory.heapUsed),
      heapTotalMb: megabytes(memory.heapTotal),
      externalMb: megabytes(memory.external),
    },
    connectivity: {
      online,
      since: time(since),
      nextCheckAt: nextCheckAt === null ? null : time(nextCheckAt),
      checking,
    },
    endpoints: { b2c: accountsUrl, pipelineApi: pipelineApiUrl },
    account,
    // In "active" this very call is made; "selected" is what the user has open.
    workspace: { active: activeWorkspaceId(), selected: selectedWorkspaceId() },
    mcpServer: readOr(mcpServer, null),
    childProcesses: liveChildren().length,
  }
}

/** The state of the application's own MCP server, without its token. */
function mcpServer() {
  // Picks the fields by name, so that the token, or a field added to the status later, isn't
  // passed on by itself. `port` is told only while `listenPort` is null or undefined.
  const { enabled, running, listenPort, port, allowApprovals } = mcpStatus()
  return { enabled, running, port: listenPort ?? port, allowApprovals }
}

/**
 * `signedIn` has three values: null when getting the token failed, false when there is none, and
 * true once there is one. It stays true when the profile request fails, with the reason in
 * `error`.
 */
async function accountInfo(signal: AbortSignal) {
  let token: string | null
  try {
    token = await getIdToken()
  } catch (error) {
    // Anything thrown that isn't an `Error`, or has an empty message, gets the general text
    // instead.
    const message = error instanceof Error && error.message
    return { signedIn: null, error: message || 'The Plovin session couldn’t be checked.' }
  }
  if (!token) return { signedIn: false }
  try {
    const response = await fetch(`${config().accountsUrl}/api/auth/me`, {
      headers: { authorization: `Bearer ${token}` },
      signal: within(ACCOUNT_TIMEOUT_MS, signal),
    })
    if (response.status !== 200) {
      return { signedIn: true, error: `The Plovin Platform answered ${response.status}.` }
    }
    // The profile may stand under `data` or be the body itself. A body that isn't JSON counts as
    // an empty profile, so the answer then has null texts, the account type "standard" and
    // `twoFactorEnabled` false.
    const body = await response.json().catch(() => null)
    const profile = body?.data ?? body ?? {}
    // Lets only texts with content through. A number, an object or "" under one of these names
    // becomes null.
    const word = (name: string) => (typeof profile[name] === 'string' && profile[name]) || null
    return {
      signedIn: true,
      email: word('email'),
      displayName: word('displayName'),
      role: word('role'),
      accountType: word('accountType') ?? 'standard',
      locale: word('locale'),
      twoFactorEnabled: profile.twoFactorEnabled === true,
    }
  } catch {
    // `fetch` also rejects when its signal fires, so an aborted request gets this same text.
    return { signedIn: true, error: 'Couldn’t reach the Plovin Platform.' }
  }
}
