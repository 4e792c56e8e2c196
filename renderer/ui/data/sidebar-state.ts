/** What the sidebar remembers and counts: whether it is folded, and the notices that nobody has read yet. */
import { useState } from 'react'
import { useInbox } from './inbox'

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

export const useInboxUnread = () => useInbox().items?.filter(({ read }) => !read).length ?? 0
