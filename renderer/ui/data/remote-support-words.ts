/** What is said about a remote support session: who looks on, what they see, how long it lasts and why it ended. */
import { clock, clockWithSeconds } from '../../../common/times'
import type {
  RemoteSupportStatus,
  SupportActivity,
  SupportGroup,
  SupportPhase,
} from '../../../main/mcp-support/records'
import { pad2 } from '../format'

type Staff = Pick<NonNullable<RemoteSupportStatus['staff']>, 'name' | 'email'>

const LIVE_PHASES: ReadonlySet<SupportPhase> = new Set(['connecting', 'waiting', 'attached', 'reconnecting'])
export const isSessionLive = (phase: SupportPhase) => LIVE_PHASES.has(phase)

/** A span of time as a clock: "01:30", "1:02:05" */
export function countedTime(seconds: number): string {
  const hours = Math.floor(seconds / 3600)
  const clock = `${pad2(Math.floor(seconds / 60) % 60)}:${pad2(seconds % 60)}`
  return hours > 0 ? `${hours}:${clock}` : clock
}

/** "Ends in 01:30" */
export function endsInLabel(expiresAt: string | null | undefined, now: number): string | null {
  const remainingMs = Date.parse(expiresAt ?? '') - now
  if (Number.isNaN(remainingMs)) return null
  const remainingSeconds = Math.ceil(Math.max(0, remainingMs) / 1000)
  return `Ends in ${countedTime(remainingSeconds)}`
}

/** The state of the session in one line. */
export function sessionLine(status: RemoteSupportStatus, now: number): string {
  const { phase, staff, lastError, expiresAt } = status
  const ends = endsInLabel(expiresAt, now)?.toLowerCase()
  const onLine = (state: string) => ['On', state, ends].filter(Boolean).join(' · ')
  switch (phase) {
    case 'off':
      return 'Off. Nothing is shared.'
    case 'connecting':
      return lastError?.code === 'offline'
        ? 'Can’t reach Plovin yet. Trying again…'
        : 'Getting a code from Plovin…'
    case 'waiting':
      return onLine('waiting for Plovin support')
    case 'attached':
      return onLine(`${staff?.name ?? 'Plovin support'} is connected`)
    case 'reconnecting':
      return onLine('reconnecting')
    case 'unavailable':
      return 'Off. Plovin could not start a session.'
    case 'ended':
      return 'Off. The last session ended.'
  }
}

/** The banner over every screen while somebody may look on; null while nobody may. */
export function indicatorCopy({ phase, staff }: RemoteSupportStatus) {
  switch (phase) {
    case 'waiting':
      return {
        tone: 'info',
        title: 'Remote support on.',
        description: 'Plovin support can connect with the code in Settings › Support.',
      } as const
    case 'attached':
      return {
        tone: 'success',
        title: 'Plovin support connected.',
        description: `${staff ? staffWho(staff) : 'Plovin support'} can see this app, read-only.`,
      } as const
    case 'reconnecting':
      return {
        tone: 'warning',
        title: 'Remote support reconnecting…',
        description: 'The connection to Plovin dropped. The session stays on until it ends.',
      } as const
    default:
      return null
  }
}

/** What a screen reader says when the phase changes. */
export function phaseAnnouncement({ phase, staff }: RemoteSupportStatus): string {
  switch (phase) {
    case 'waiting':
      return 'Remote support is on. Waiting for Plovin support to connect.'
    case 'attached':
      return staff ? `Plovin support connected: ${staff.name}.` : 'Plovin support connected.'
    case 'reconnecting':
      return 'Remote support is reconnecting.'
    case 'ended':
      return 'Remote support ended.'
    default:
      return ''
  }
}

/** The email address, unless it is the name already. Null: there is nothing to add to the name. */
export function staffEmailLine({ name, email }: Staff): string | null {
  return email && email.toLowerCase() !== name.trim().toLowerCase() ? email : null
}

/** "Rui Sá (rui@plovin.example)", or the address alone when there is no name beside it. */
export function staffWho(staff: Staff): string {
  const name = staff.name.trim()
  const email = staffEmailLine(staff)
  if (!name) return staff.email
  return email ? `${name} (${email})` : staff.email || name
}

const ENDED_REASONS: Partial<Record<string, string>> = {
  user_ended: 'You ended the session.',
  expired: 'The session reached its time limit (60 minutes at most).',
  signed_out: 'You signed out of Plovin, which ends the session.',
  replaced: 'A newer remote support session for your account replaced this one.',
  disabled: 'Plovin turned remote support off on the server.',
  server_shutdown: 'The Plovin server restarted and closed the session.',
  auth_failed: 'Plovin could not confirm your sign-in. Sign in again, then start a new session.',
  code_in_use: 'That code was already in use by another account.',
}
export const endedReasonText = (reason: string | null) => ENDED_REASONS[reason ?? ''] ?? 'The session ended.'

/** What helps when no session could be started. Empty while offline: the screen says so anyway. */
export function unavailableHint(error: RemoteSupportStatus['lastError']): string {
  if (error?.code === 'offline') return ''
  const hint = 'Try again later, or export the logs below.'
  return error?.message ? hint : `The feature may be off on the Plovin server for now. ${hint}`
}

/** 09:05, or 09:05:07; a text that is no time stays as it is. */
export function clockTime(time: string, { withSeconds = false } = {}): string {
  if (Number.isNaN(Date.parse(time))) return time
  return withSeconds ? clockWithSeconds(time) : clock(time)
}

const GROUPS: Record<SupportGroup, string> = {
  diagnostics: 'Diagnostics',
  pipeline: 'Pipeline',
  screenshot: 'Window picture',
  code: 'Project files',
}
export const groupLabel = (group: string) => GROUPS[group as SupportGroup] ?? group

const OUTCOMES: Record<SupportActivity['outcome'], string> = { ok: 'OK', error: 'Error', denied: 'Denied' }
/** "OK"; "Error · The project has no checkout" */
export function outcomeLabel(outcome: string, error?: string) {
  const label = OUTCOMES[outcome as SupportActivity['outcome']] ?? outcome
  const reason = outcome !== 'ok' && error
  return [label, reason].filter(Boolean).join(' · ')
}
