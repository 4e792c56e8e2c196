// Registers the channels of remote support. The code of a session is only loaded when the user starts one.

import { handle, push } from '../../core/bridge/handlers'
import { RemoteSupportChannels as Channels } from '../../core/bridge/remote-support'
import { fail, ok, type Result } from '../../core/result'
import { onSessionChange } from '../../session'
import { onRemoteSupportChange, supportStatus } from './status'

type Session = typeof import('./session')

let loadedSession: Session | null = null

async function loadSession(): Promise<Session> {
  loadedSession ??= await import('./session')
  return loadedSession
}

export function registerRemoteSupport(): void {
  onSessionChange(() => loadedSession?.stopRemoteSupport('signed_out'))
  onRemoteSupportChange(status => push(Channels.changed, status))

  handle(Channels.status, supportStatus)
  handle(Channels.start, () =>
    orFailure('Couldn’t start remote support on this computer.', async () =>
      (await loadSession()).startRemoteSupport(),
    ),
  )
  handle(Channels.stop, async () => ok((await loadSession()).stopRemoteSupport()))
  handle(Channels.setScreenshot, async (_, enabled) =>
    typeof enabled === 'boolean'
      ? (await loadSession()).setRemoteSupportScreenshot(enabled)
      : fail('invalid_input', 'Screenshots are on or off.'),
  )
  handle(Channels.codeCandidates, () =>
    orFailure('Couldn’t list the projects on this computer.', async () =>
      ok(await (await import('./consent')).codeCandidates()),
    ),
  )
  // Without ids, the user is asked about all projects on this computer.
  handle(Channels.allowCode, async (_, projectIds = null) => {
    const isChoice = Array.isArray(projectIds) && projectIds.every(id => typeof id === 'string')
    if (projectIds !== null && !isChoice) return fail('invalid_input', 'Pick the projects to share.')
    return orFailure('Couldn’t share the project files.', async () =>
      (await loadSession()).allowRemoteSupportCode(projectIds),
    )
  })
  handle(Channels.revokeCode, async () => (await loadSession()).revokeRemoteSupportCode())
}

/** To call when the application quits, so that the support person is told. The log must still be open then. */
export const endRemoteSupport = (): void => void loadedSession?.stopRemoteSupport('quit')

async function orFailure<T>(failure: string, work: () => Promise<Result<T>>): Promise<Result<T>> {
  try {
    return await work()
  } catch (error) {
    console.error('[plovin] Remote support:', error)
    return fail('remote_support_failed', failure)
  }
}
