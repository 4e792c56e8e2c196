// Keeps a list of what support has looked at, for the user to see. The newest entry comes first.

import { record } from '../../core/diagnostics'
import type { SupportActivity } from '../records'

const ACTIVITY_CAP = 100

let activity: SupportActivity[] = []

export function recordSupportActivity(entry: Omit<SupportActivity, 'at'>): void {
  activity = [{ at: new Date().toISOString(), ...entry }, ...activity].slice(0, ACTIVITY_CAP)
  logCall(entry)
}

export const listSupportActivity = (): SupportActivity[] => activity.map(entry => ({ ...entry }))

export function clearSupportActivity(): void {
  activity = []
}

export function logCall({ tool, outcome, error }: Omit<SupportActivity, 'at' | 'group'>): void {
  const reason = outcome !== 'ok' && error ? ` (${error})` : ''
  logSupport(`${outcome} ${tool}${reason}`, outcome === 'ok' ? 'info' : 'warn')
}

export const logSupport = (words: string, level: 'info' | 'warn' = 'info'): void =>
  record({ level, kind: 'console', message: `remote support ${words}` })
