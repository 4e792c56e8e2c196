/** What the user wants to be told on this computer. Each switch counts at once. */
import { useRef } from 'react'
import { DEFAULT_NOTIFICATION_PREFS } from '../../../main/core/bridge/notifications'
import type { NotificationPref, NotificationPrefs } from '../../../main/team/records'
import { plain, useApi } from '../../ui/data'
import { OS } from '../../ui/format'
import { SettingsSection } from '../../ui/kit'
import { SettingsPage } from '../page'
import { SwitchRow, SwitchRows } from '../switch-row'
import { SECTIONS } from './sections'

export function NotificationsSettingsScreen() {
  const [prefs, set] = usePrefs()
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
                <SwitchRow key={key} {...row} on={prefs[key]} onChange={on => set(key, on)} />
              ))}
            </SwitchRows>
          </SettingsSection>
        ))}
      </div>
    </SettingsPage>
  )
}

/** Without an answer the defaults show, and what was flipped stays flipped. */
function usePrefs() {
  const { notifications } = window.plovin!
  const { data, set } = useApi<NotificationPrefs>('notifications.prefs', plain(notifications.prefs))
  /** An answer that was on its way when the user flipped a switch knows nothing of it. */
  const flips = useRef(0)

  const flip = (key: NotificationPref, on: boolean) => {
    const own = ++flips.current
    set(shown => ({ ...(shown ?? DEFAULT_NOTIFICATION_PREFS), [key]: on }))
    notifications.setPrefs({ [key]: on }).then(
      stored => own === flips.current && set(stored),
      () => {},
    )
  }
  return [data ?? DEFAULT_NOTIFICATION_PREFS, flip] as const
}
