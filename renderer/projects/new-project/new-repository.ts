/** The repository that a new project gets: whose it is, its name, and whether GitHub would take it. */
import { useState } from 'react'
import type { ReposStatus } from '../../../main/git/repositories/records'
import { useApi, useConnectivity, useDraft, useSettled } from '../../ui/data'
import { sameRepository } from '../import/repository-names'
import type { MadeOnce } from './made-once'
import { slugify } from './names'

/** A name is asked for when the user has stopped typing. */
const CHECK_DELAY_MS = 450
/** While GitHub can’t be asked. */
const AGAIN_MS = 5000

const TAKEN = 'A project already uses this repository. Choose another name or open that project.'

export function useNewRepository(projectName: string, existingRepos: readonly string[], made: MadeOnce) {
  const { data: status, loading, refreshing } = useApi('repos.status', () => window.plovin!.repos.status())
  const [picked, setPicked] = useState<string | null>(null)
  const [typed, setTyped] = useDraft<string | null>('new-project:repository', null)
  const [isPrivate, setPrivate] = useState(true)
  const [refusal, setRefusal] = useState<string | null>(null)

  const owners = ownersOf(status)
  const owner = owners.find(each => each === picked) ?? defaultOwner(status, owners)
  const name = (typed ?? (projectName.trim() && slugify(projectName))).trim()
  const fullName = owner && name && `${owner}/${name}`
  const check = useNameCheck(owner, name)
  const isMade = made.homeOf(fullName) !== null
  const taken =
    made.isTaken(fullName) && existingRepos.some(other => sameRepository(other, fullName)) ? TAKEN : null

  return {
    status,
    /** After GitHub was connected, the user isn't asked to do it again while the connection is checked. */
    loading: loading || (refreshing && !status?.github.valid),
    owners,
    owner,
    name,
    fullName,
    isPrivate,
    setPrivate,
    available: isMade || (!taken && Boolean(check?.available)),
    error: refusal ?? taken ?? (isMade || check?.available ? null : (check?.reason ?? null)),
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

/** What GitHub says of the name, as soon as it is known. There are owners only while GitHub lets us in. */
function useNameCheck(owner: string, name: string) {
  const { online } = useConnectivity()
  const isSettled = useSettled(`${owner}/${name}`, CHECK_DELAY_MS)
  const isAsked = owner && name && online && isSettled
  const { data, error } = useApi(
    'repos.checkName',
    isAsked && (() => window.plovin!.repos.checkName(owner, name)),
    [owner, name],
    { keep: false, everyMs: known => (known ? null : AGAIN_MS) },
  )
  return error === null ? data : { available: false, reason: error }
}
