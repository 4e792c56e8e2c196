/** The remote support session of this window: its status as the main process has it, and what can be done about it. */
import { useSyncExternalStore } from 'react'
import { DEFAULT_SUPPORT_GROUPS } from '../../../common/support'
import type { Result } from '../../../main/core/result'
import type { CodeCandidate, RemoteSupportStatus } from '../../../main/mcp-support/records'
import { followMainProcess, sharedValue } from './shared-value'

export const SUPPORT_ROUTE = '/settings/support'

const UPDATE_NEEDED = 'Restart Plovin to finish updating: Remote support needs the new version of the app.'

export const OFF_STATUS: RemoteSupportStatus = {
  phase: 'off',
  code: null,
  expiresAt: null,
  staff: null,
  groups: DEFAULT_SUPPORT_GROUPS,
  codeProjects: [],
  activity: [],
  lastError: null,
  endedReason: null,
}

interface RemoteSupport {
  /** The status is known, or couldn't be read. */
  loaded: boolean
  /** False when the main process is older than this window and knows no remote support. */
  available: boolean
  status: RemoteSupportStatus
}

type Bridge = NonNullable<Window['plovin']>['remoteSupport']
type Answer<T> = { ok: true; data: T } | { ok: false; message: string }

export function createRemoteSupportStore(getBridge: () => Bridge | null) {
  // This callback runs at the first subscription, not at creation, so it can use `showStatus`,
  // which is declared only below it.
  const shared = sharedValue<RemoteSupport>({ loaded: false, available: true, status: OFF_STATUS }, () => {
    const bridge = getBridge()
    if (!bridge) return shared.set({ loaded: true, available: false, status: OFF_STATUS })
    // A push that comes before the first answer wins over it. If that read fails, `loaded` still
    // turns true and the status stays as it was: `OFF_STATUS`, unless a push has come.
    followMainProcess(bridge.onChange, bridge.status, showStatus).catch(() =>
      shared.set({ ...shared.get(), loaded: true }),
    )
  })
  const showStatus = (status: RemoteSupportStatus) => shared.set({ loaded: true, available: true, status })

  // Turns each way to fail into a plain message: no bridge, an answer that isn't ok, and a request
  // that throws or rejects. The bridge is looked up anew for every request.
  async function ask<T>(request: (bridge: Bridge) => Promise<Result<T>>): Promise<Answer<T>> {
    const bridge = getBridge()
    if (!bridge) return { ok: false, message: UPDATE_NEEDED }
    try {
      const result = await request(bridge)
      return result.ok ? result : { ok: false, message: result.error.message }
    } catch (error) {
      return { ok: false, message: error instanceof Error ? error.message : String(error) }
    }
  }

  // Shows the status from the answer at once, without waiting for a push. After a failure the
  // shown status stays, and only the caller learns the message.
  async function change(request: (bridge: Bridge) => Promise<Result<RemoteSupportStatus>>) {
    const answer = await ask(request)
    if (answer.ok) showStatus(answer.data)
    return answer
  }

  return {
    subscribe: shared.subscribe,
    getSnapshot: shared.get,
    start: () => change(bridge => bridge.start()),
    stop: () => change(bridge => bridge.stop()),
    setScreenshot: (enabled: boolean) => change(bridge => bridge.setScreenshot(enabled)),
    revokeCode: () => change(bridge => bridge.revokeCode()),
    // Wraps the message in a `Result` again, for callers that expect one. The main process's own
    // error code is lost on the way: even a `not_found` arrives as `internal_error`.
    async codeCandidates(): Promise<Result<CodeCandidate[]>> {
      const answer = await ask(bridge => bridge.codeCandidates())
      return answer.ok ? answer : { ok: false, error: { code: 'internal_error', message: answer.message } }
    },
    // An empty choice is answered here, so the main process isn't asked and the shown status
    // doesn't change.
    allowCode: async (projectIds: string[]): Promise<Answer<RemoteSupportStatus>> =>
      projectIds.length === 0
        ? { ok: false, message: 'Pick at least one project.' }
        : change(bridge => bridge.allowCode(projectIds)),
  }
}

export const remoteSupport = createRemoteSupportStore(() => window.plovin?.remoteSupport ?? null)

/**
 * `getSnapshot` gives the same object until a status is set, as `useSyncExternalStore` needs: a
 * new object at each call would make it draw without end.
 */
export const useRemoteSupport = () => useSyncExternalStore(remoteSupport.subscribe, remoteSupport.getSnapshot)
