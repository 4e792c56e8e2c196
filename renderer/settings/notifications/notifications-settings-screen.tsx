/** Which notifications the user gets on this computer. Each switch is saved at once. */
import { useRef } from 'react'
import { DEFAULT_NOTIFICATION_PREFS } from '../../../main/core/bridge/notifications'
import type { NotificationPref, NotificationPrefs } from '../../../main/team/records'
import { asResult, useApi } from '../../ui/data'
import { OS } from '../../ui/format'
import { SettingsSection } from '../../ui/kit'
import { SettingsPage } from '../page'
import { SwitchRow, SwitchRows } from '../switch-row'
import { SECTIONS } from './sections'

export function NotificationsSettingsScreen() {
  const [prefs, setPref] = usePrefs()
  return (
    <SettingsPage
      title="Notifications"
      subtitle={`Choose what ${OS.thisDevice} announces about messages, pipeline runs, agentic teammates and connected tools.`}
    >
      <div>
        {SECTIONS.map(({ title, description, rows }) => (
          <SettingsSection key={title} title={title} description={description}>
            <SwitchRows>
              {rows.map(({ key, ...row }) => (
                <SwitchRow key={key} {...row} on={prefs[key]} onChange={on => setPref(key, on)} />
              ))}
            </SwitchRows>
          </SettingsSection>
        ))}
      </div>
    </SettingsPage>
  )
}

/** Until the main process answers, the defaults are shown. A switch shows its new position before it is saved. */
function usePrefs() {
  const { notifications } = window.plovin!
  const { data, set } = useApi<NotificationPrefs>('notifications.prefs', asResult(notifications.prefs))
  /** Counts the changes. Only the answer to the last one is shown: earlier ones don't have it yet. */
  const changes = useRef(0)

  const setPref = (key: NotificationPref, on: boolean) => {
    changes.current += 1
    const change = changes.current
    set(last => ({ ...(last ?? DEFAULT_NOTIFICATION_PREFS), [key]: on }))
    notifications.setPrefs({ [key]: on }).then(
      savedPrefs => change === changes.current && set(savedPrefs),
      () => {},
    )
  }
  return [data ?? DEFAULT_NOTIFICATION_PREFS, setPref] as const
}
