/** What the user wants to be told on this computer. Each switch counts at once. */
import { useEffect, useRef, useState } from 'react'
import { DEFAULT_NOTIFICATION_PREFS } from '../../../main/core/bridge/notifications'
import type { NotificationPref, NotificationPrefs } from '../../../main/team/records'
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
  const [prefs, setPrefs] = useState<NotificationPrefs>(DEFAULT_NOTIFICATION_PREFS)
  /** An answer that was on its way when the user flipped a switch knows nothing of it. */
  const asked = useRef(0)

  function follow(answer: Promise<NotificationPrefs> | undefined) {
    const request = ++asked.current
    answer?.then(
      stored => request === asked.current && setPrefs(stored),
      () => {},
    )
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the page opens
  useEffect(() => follow(window.plovin?.notifications.prefs()), [])

  const set = (key: NotificationPref, on: boolean) => {
    setPrefs(shown => ({ ...shown, [key]: on }))
    follow(window.plovin?.notifications.setPrefs({ [key]: on }))
  }
  return [prefs, set] as const
}
