/** What the sidebar remembers and counts: whether it is folded, and the notices that nobody has read yet. */
import { useInbox } from './inbox'
import { useRemembered } from './remembered'

export function useCollapsed() {
  const [rememberedState, remember] = useRemembered('plovin:sidebar-collapsed')
  const collapsed = rememberedState === '1'
  return [collapsed, () => remember(collapsed ? null : '1')] as const
}

export const useInboxUnread = () => useInbox().items?.filter(({ read }) => !read).length ?? 0
