// What the user is told of remote support. Every window asks for it, so nothing else of a session is loaded with it.

import { DEFAULT_SUPPORT_GROUPS } from '../../../common/support'
import { listeners } from '../../session'
import type { RemoteSupportStatus } from '../records'
import { listSupportActivity } from './activity'

type State = Omit<RemoteSupportStatus, 'activity'>

/** The user's choice for the sessions of this start. */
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

/** What isn't named stays. Nobody is told yet. */
export function changeStatus(patch: Partial<State>): void {
  state = { ...state, ...patch }
}

/** As before a session: nothing is shared with anybody. */
export function resetStatus(patch: Pick<State, 'phase'> & Partial<State>): void {
  state = { ...withoutSession(), ...patch }
}

export function preferScreenshot(enabled: boolean): void {
  screenshotPref = enabled
}
