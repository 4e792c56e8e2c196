/** What the sidebar remembers and counts: whether it is folded, and the notices that nobody has read yet. */
import { useEffect, useState } from 'react'

const COLLAPSED = 'plovin:sidebar-collapsed'

/** Storage may be off: then the sidebar starts unfolded, and forgets. */
function loadCollapsed() {
  try {
    return localStorage.getItem(COLLAPSED) === '1'
  } catch {
    return false
  }
}

function storeCollapsed(collapsed: boolean) {
  try {
    if (collapsed) localStorage.setItem(COLLAPSED, '1')
    else localStorage.removeItem(COLLAPSED)
  } catch {}
}

export function useCollapsed() {
  const [collapsed, setCollapsed] = useState(loadCollapsed)
  const toggle = () => {
    storeCollapsed(!collapsed)
    setCollapsed(!collapsed)
  }
  return [collapsed, toggle] as const
}

const countUnread = (items: unknown[]) => items.filter(item => !(item as { read: boolean }).read).length

export function useInboxUnread(): number {
  const [unread, setUnread] = useState(0)
  useEffect(() => {
    const inbox = window.plovin?.notifications
    if (!inbox) return
    let current = true
    const stop = inbox.onInboxChange(items => setUnread(countUnread(items)))
    inbox.inbox().then(
      items => current && setUnread(countUnread(items)),
      () => {},
    )
    return () => {
      current = false
      stop()
    }
  }, [])
  return unread
}
