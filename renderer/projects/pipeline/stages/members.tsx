/** The names of the workspace's members, asked for by whichever screen needs the first. */
import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useState } from 'react'
import type { WorkspaceMember } from '../../../../main/session/account-records'
import { useApi } from '../../../ui/data'
import { useWorkspace } from '../../../ui/session'
import { isMemberId } from './rules'

const nameOf = ({ displayName, email }: Pick<WorkspaceMember, 'displayName' | 'email'>) =>
  displayName.trim() || email

const MembersContext = createContext({ names: new Map<string, string>(), want() {} })

export function MembersProvider({ children }: { children: ReactNode }) {
  const [wanted, setWanted] = useState(false)
  const { data, look } = useApi('workspace.members', wanted && (() => window.plovin!.workspace.members()))
  const want = useCallback(() => {
    setWanted(true)
    look()
  }, [look])
  const value = useMemo(
    () => ({ names: new Map(data?.map(member => [member.id, nameOf(member)])), want }),
    [data, want],
  )
  return <MembersContext value={value}>{children}</MembersContext>
}

/** The name behind what a record says of a person; null while it isn't known. */
export function useMemberName(id: string | null | undefined): string | null {
  const { me } = useWorkspace()
  const { names, want } = useContext(MembersContext)
  const isOwn = id != null && id === me?.membership?.id
  const name = isOwn ? me!.user.displayName.trim() || nameOf(me!.membership!) : id && names.get(id)
  const isMissing = !name && isMemberId(id ?? '')
  // Also for somebody who has joined since.
  useEffect(() => {
    if (isMissing) want()
  }, [isMissing, want])
  return name || (isMissing ? null : (id ?? null))
}

/** Who wrote something, as it stands over it. What nobody has signed is the reader’s own. */
export function useAuthorName(id: string | null | undefined): string {
  const { me } = useWorkspace()
  const name = useMemberName(id)
  return !id || id === me?.membership?.id ? 'You' : (name ?? 'A colleague')
}
