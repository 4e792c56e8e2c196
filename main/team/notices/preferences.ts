// Keeps what the user wants to be told of. It holds for this computer, whoever is signed in.

import { DEFAULT_NOTIFICATION_PREFS, NOTIFICATION_PREF_KEYS } from '../../core/bridge/notifications'
import { heldSetting } from '../../core/settings-file'
import type { NotificationPref, NotificationPrefs } from '../records'

/** All switches. Those that are missing or wrong in `source` get their defaults. */
export function cleanPrefs(source: unknown): NotificationPrefs {
  const switches = Object(source) as Partial<Record<NotificationPref, unknown>>
  const rows = NOTIFICATION_PREF_KEYS.map(key => {
    const isOn = switches[key]
    return [key, typeof isOn === 'boolean' ? isOn : DEFAULT_NOTIFICATION_PREFS[key]]
  })
  return Object.fromEntries(rows)
}

const file = heldSetting('notification-prefs.json', cleanPrefs)

export const getPrefs = (): NotificationPrefs => file.get()

export const setPrefs = (patch: unknown): NotificationPrefs =>
  file.set(cleanPrefs({ ...getPrefs(), ...Object(patch) }))

export const prefers = (pref: NotificationPref): boolean => getPrefs()[pref]

/** Whether a notice of this kind may show on the desktop. */
export const nativeOk = (pref: NotificationPref): boolean => prefers('desktop') && prefers(pref)
