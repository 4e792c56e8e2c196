/** The invitation whose link opened the application: it waits here until the right person is signed in. */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react'
import type { InviteLink } from '../../../main/session/links/parse'

interface Invitation {
  invite: InviteLink | null
  clear: () => void
}

const InviteLinkContext = createContext<Invitation>({ invite: null, clear() {} })

export const useInviteLink = () => useContext(InviteLinkContext)

export function InviteLinkProvider({ children }: { children: ReactNode }) {
  const [invite, setInvite] = useState<InviteLink | null>(null)
  useEffect(() => {
    const links = window.plovin?.deepLinks
    if (!links) return
    // Taking the link clears it in the main process, so an answer counts even when a newer push has asked again.
    const take = () => {
      links.takePendingInvite().then(
        link => link && setInvite(link),
        () => {},
      )
    }
    take()
    return links.onInvite(take)
  }, [])
  const value = useMemo(() => ({ invite, clear: () => setInvite(null) }), [invite])
  return <InviteLinkContext value={value}>{children}</InviteLinkContext>
}
