// Keeps what the screens show of remote support. Every window asks for this, so it is apart from the code of a session, which is only
// loaded when the user starts one.

import { DEFAULT_SUPPORT_GROUPS } from '../../../common/support'
import { listeners } from '../../session'
import type { RemoteSupportStatus } from '../records'
import { listSupportActivity } from './activity'

type State = Omit<RemoteSupportStatus, 'activity'>

/** Whether the user allows screenshots. The choice also counts for later sessions, until the application quits. */
let screenshotPref = DEFAULT_SUPPORT_GROUPS.screenshot

const withoutSession = () => ({
  code: null,
  expiresAt: null,
  staff: null,
  groups: { ...DEFAULT_SUPPORT_GROUPS, screenshot: screenshotPref },
  codeProjects: [],
  lastError: null,
  endedReason: null,
})

let state: State = { phase: 'off', ...withoutSession() }

const changes = listeners<[status: RemoteSupportStatus]>('Remote support')
export const onRemoteSupportChange = changes.add

export const supportStatus = (): RemoteSupportStatus =>
  structuredClone({ ...state, activity: listSupportActivity() })

export const tellStatus = (): void => changes.tell(supportStatus())

/** Changes some fields. The screens hear of it with the next `tellStatus`. */
export function changeStatus(patch: Partial<State>): void {
  state = { ...state, ...patch }
}

/** Sets all fields back as they are without a session, in which nothing is shared, and then those of `patch`. */
export function resetStatus(patch: Pick<State, 'phase'> & Partial<State>): void {
  state = { ...withoutSession(), ...patch }
}

export function preferScreenshot(enabled: boolean): void {
  screenshotPref = enabled
}
