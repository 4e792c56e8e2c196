/** The repository that a new project gets: whose it is, its name, and whether GitHub would take it. */
import { useEffect, useState } from 'react'
import type { ReposStatus } from '../../../main/git/repositories/handlers'
import { ask, useCachedRequest, useConnectivity, useDraft } from '../../ui/data'
import { sameRepository } from '../import/repository-names'
import { slugify } from './names'

/** A name is asked for when the user has stopped typing. */
export const CHECK_DELAY_MS = 450

const TAKEN = 'A project already uses this repository. Choose another name or open that project.'

/** `ours`: one whose project may be there already, since no answer came when it was asked for. */
export function useNewRepository(
  projectName: string,
  existingRepos: readonly string[],
  ours: string | null = null,
) {
  const {
    data: status,
    loading,
    refreshing,
  } = useCachedRequest('repos.status', () => window.plovin!.repos.status())
  const [picked, setPicked] = useState<string | null>(null)
  const [typed, setTyped] = useDraft<string | null>('new-project:repository', null)
  const [isPrivate, setPrivate] = useState(true)
  const [refusal, setRefusal] = useState<string | null>(null)

  const owners = ownersOf(status)
  const owner = owners.find(each => each === picked) ?? defaultOwner(status, owners)
  const name = (typed ?? (projectName.trim() && slugify(projectName))).trim()
  const fullName = owner && name && `${owner}/${name}`
  const check = useNameCheck(owner, name)
  const taken =
    fullName !== ours && existingRepos.some(other => sameRepository(other, fullName)) ? TAKEN : null

  return {
    status,
    /** Whoever has just connected GitHub isn't asked to do it again while that is looked at. */
    loading: loading || (refreshing && !status?.github.valid),
    owners,
    owner,
    name,
    fullName,
    isPrivate,
    setPrivate,
    available: !taken && Boolean(check?.available),
    error: refusal ?? taken ?? (check?.available ? null : (check?.reason ?? null)),
    setOwner(next: string) {
      setPicked(next)
      setRefusal(null)
    },
    setName(next: string) {
      setTyped(next.replace(/\s+/g, '-'))
      setRefusal(null)
    },
    forget: () => setTyped(null),
    /** Why GitHub didn't make it, until something about it changes. */
    setRefusal,
  }
}

export type NewRepository = ReturnType<typeof useNewRepository>

/** The user first, then their organisations; nobody while GitHub doesn't let us in. */
const ownersOf = (status: ReposStatus | null) => {
  const { valid, login, orgs } = status?.github ?? {}
  return valid && login ? [login, ...(orgs ?? [])] : []
}

function defaultOwner(status: ReposStatus | null, owners: readonly string[]) {
  const { provider, owner } = status?.defaults ?? {}
  return (provider === 'github' && owners.find(each => each === owner)) || (owners[0] ?? '')
}

interface CheckedName {
  of: string
  available: boolean
  reason: string | null
}

/** What GitHub says of the name, as soon as it is known. There are owners only while GitHub lets us in. */
function useNameCheck(owner: string, name: string): CheckedName | null {
  const { online } = useConnectivity()
  const [checked, setChecked] = useState<CheckedName | null>(null)
  const key = `${owner}/${name}`
  useEffect(() => {
    if (!owner || !name || !online) return
    let current = true
    const timer = setTimeout(async () => {
      const result = await ask(() => window.plovin!.repos.checkName(owner, name))
      if (!current) return
      const { available, reason } = result.ok
        ? result.data
        : { available: false, reason: result.error.message }
      setChecked({ of: `${owner}/${name}`, available, reason })
    }, CHECK_DELAY_MS)
    return () => {
      current = false
      clearTimeout(timer)
    }
  }, [owner, name, online])
  return checked?.of === key ? checked : null
}
