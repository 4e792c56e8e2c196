/** The names of the workspace's members. They are loaded when a screen first needs one. */
import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useState } from 'react'
import type { WorkspaceMember } from '../../../../main/session/account-records'
import { useApi } from '../../../ui/data'
import { useWorkspace } from '../../../ui/session'
import { isMemberId } from './rules'

const nameOf = ({ displayName, email }: Pick<WorkspaceMember, 'displayName' | 'email'>) =>
  displayName.trim() || email

const MembersContext = createContext({ namesById: new Map<string, string>(), loadNames() {} })

export function MembersProvider({ children }: { children: ReactNode }) {
  const [isNeeded, setNeeded] = useState(false)
  const { data, look } = useApi('workspace.members', isNeeded && (() => window.plovin!.workspace.members()))
  const loadNames = useCallback(() => {
    setNeeded(true)
    look()
  }, [look])
  const value = useMemo(
    () => ({ namesById: new Map(data?.map(member => [member.id, nameOf(member)])), loadNames }),
    [data, loadNames],
  )
  return <MembersContext value={value}>{children}</MembersContext>
}

/** Records name a person by their member id, or simply by name. Null while the name isn't known. */
export function useMemberName(id: string | null | undefined): string | null {
  const { me } = useWorkspace()
  const { namesById, loadNames } = useContext(MembersContext)
  const isOwn = id != null && id === me?.membership?.id
  const name = isOwn ? me!.user.displayName.trim() || nameOf(me!.membership!) : id && namesById.get(id)

  // The names are loaded again when somebody has joined since.
  const isMissing = !name && isMemberId(id ?? '')
  useEffect(() => {
    if (isMissing) loadNames()
  }, [isMissing, loadNames])

  if (name) return name
  return isMissing ? null : (id ?? null)
}

/** The author's name, as it stands over what they wrote. Without an author, the user has written it. */
export function useAuthorName(id: string | null | undefined): string {
  const { me } = useWorkspace()
  const name = useMemberName(id)
  return !id || id === me?.membership?.id ? 'You' : (name ?? 'A colleague')
}
