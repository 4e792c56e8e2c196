/** The names of the workspace's members, asked for once by whichever screen needs the first. */
import { useEffect, useState } from 'react'
import type { WorkspaceMember } from '../../../../main/session/account-records'
import { useWorkspace } from '../../../ui/session'
import { isMemberId } from './rules'

type Members = ReadonlyMap<string, WorkspaceMember>

let cache: { workspaceId: string; members: Promise<Members> } | null = null

/** By id; none when they can't be had, and then the next caller asks again. */
export function loadMembers(workspaceId: string): Promise<Members> {
  if (cache?.workspaceId === workspaceId) return cache.members
  const entry = { workspaceId, members: askForMembers().catch(forget) }
  function forget(): Members {
    if (cache === entry) cache = null
    return new Map()
  }
  cache = entry
  return entry.members
}

async function askForMembers(): Promise<Members> {
  const answer = await window.plovin!.workspace.members()
  if (!answer.ok) throw new Error(answer.error.message)
  return new Map(answer.data.map(member => [member.id, member]))
}

export function resetMembersCache() {
  cache = null
}

const nameOf = ({ displayName, email }: Pick<WorkspaceMember, 'displayName' | 'email'>) =>
  displayName.trim() || email

/** The name behind what a record says of a person; null while it isn't known. */
export function useMemberName(id: string | null | undefined): string | null {
  const { me } = useWorkspace()
  const workspaceId = me?.workspace?.id
  const [found, setFound] = useState<{ id: string; name: string | null } | null>(null)
  const isOwn = id != null && id === me?.membership?.id
  const wanted = id && !isOwn && isMemberId(id) ? id : null

  useEffect(() => {
    if (!wanted || !workspaceId) return
    let current = true
    void loadMembers(workspaceId).then(members => {
      const member = members.get(wanted)
      if (current) setFound({ id: wanted, name: member ? nameOf(member) : null })
    })
    return () => {
      current = false
    }
  }, [wanted, workspaceId])

  if (!id) return null
  if (isOwn) return me!.user.displayName.trim() || nameOf(me!.membership!)
  if (!wanted) return id
  return found?.id === wanted ? found.name : null
}
