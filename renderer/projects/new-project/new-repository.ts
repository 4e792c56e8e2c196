/** The repository that a new project gets: whose it is, its name, and whether GitHub would take it. */
import { useState } from 'react'
import type { ReposStatus } from '../../../main/git/repositories/records'
import { useApi, useConnectivity, useDraft, useSettled } from '../../ui/data'
import { isSameRepository } from '../import/repository-names'
import type { MadeOnce } from './made-once'
import { slugify } from './names'

/** GitHub is asked about a name when the user has stopped typing for so long. */
const CHECK_DELAY_MS = 450
/** After a failure, GitHub is asked again. */
const AGAIN_MS = 5000

const TAKEN = 'A project already uses this repository. Choose another name or open that project.'

/**
 * `existingRepos` are the repositories that the workspace's projects use. `madeOnce` knows what an earlier attempt to make
 * this project has left: its repository, or even the project itself.
 */
export function useNewRepository(projectName: string, existingRepos: readonly string[], madeOnce: MadeOnce) {
  const { data: status, loading, refreshing } = useApi('repos.status', () => window.plovin!.repos.status())
  const [pickedOwner, setPickedOwner] = useState<string | null>(null)
  // Null while the name follows the project's.
  const [typedName, setTypedName] = useDraft<string | null>('new-project:repository', null)
  const [isPrivate, setPrivate] = useState(true)
  const [refusal, setRefusal] = useState<string | null>(null)

  const owners = ownersOf(status)
  const owner = owners.find(login => login === pickedOwner) ?? defaultOwner(status, owners)
  const name = (typedName ?? (projectName.trim() && slugify(projectName))).trim()
  const fullName = owner && name && `${owner}/${name}`

  // The project that has the repository may be the one that an earlier attempt has made. That isn't in the way.
  const isInUse = madeOnce.isTaken(fullName) && existingRepos.some(other => isSameRepository(other, fullName))
  const check = useNameCheck(owner, name)
  // GitHub says that the name is taken when an earlier attempt has created the repository already.
  const isFree = madeOnce.homeOf(fullName) !== null || Boolean(check?.available)
  const nameProblem = isFree ? null : (check?.reason ?? null)

  return {
    status,
    /** Also while a new connection to GitHub is checked: the user isn't asked to connect it again meanwhile. */
    loading: loading || (refreshing && !status?.github.valid),
    owners,
    owner,
    name,
    fullName,
    isPrivate,
    setPrivate,
    available: isFree && !isInUse,
    error: refusal ?? (isInUse ? TAKEN : nameProblem),
    setOwner(newOwner: string) {
      setPickedOwner(newOwner)
      setRefusal(null)
    },
    setName(newName: string) {
      setTypedName(newName.replace(/\s+/g, '-'))
      setRefusal(null)
    },
    forget: () => setTypedName(null),
    /** Shows why GitHub didn't create the repository, until the user changes its owner or name. */
    setRefusal,
  }
}

export type NewRepository = ReturnType<typeof useNewRepository>

/** Who the repository can belong to: the user, or one of their organisations. Empty while GitHub isn't connected. */
const ownersOf = (status: ReposStatus | null) => {
  const { valid, login, orgs } = status?.github ?? {}
  return valid && login ? [login, ...(orgs ?? [])] : []
}

function defaultOwner(status: ReposStatus | null, owners: readonly string[]) {
  const { provider, owner } = status?.defaults ?? {}
  return (provider === 'github' && owners.find(login => login === owner)) || (owners[0] ?? '')
}

/** Whether GitHub would take the name, and if not, why. Null until it has answered. */
function useNameCheck(owner: string, name: string) {
  const { online } = useConnectivity()
  const isSettled = useSettled(`${owner}/${name}`, CHECK_DELAY_MS)
  const canAsk = Boolean(owner && name) && online && isSettled
  const { data, error } = useApi(
    'repos.checkName',
    canAsk && (() => window.plovin!.repos.checkName(owner, name)),
    [owner, name],
    { keep: false, everyMs: answer => (answer ? null : AGAIN_MS) },
  )
  return error === null ? data : { available: false, reason: error }
}
