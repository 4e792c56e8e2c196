/**
 * The workspace that the user works in, with their rights in it and the others they could switch to. Every change
 * moves the cache of answers to the right user and workspace before a screen can read from it.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react'
import { ACCESS_DENIED } from '../../../common/refusals'
import type { Result } from '../../../main/core/result'
import type { MeRecord, WorkspaceSummary } from '../../../main/session/account-records'
import type { WorkspaceAccess } from '../../../main/session/workspace/access'
import { setApiCacheScope, useOnReconnect } from '../data'
import { useAuth } from './auth'

interface WorkspaceState {
  status: 'loading' | 'error' | WorkspaceAccess['status']
  /** Null until the user may work in a workspace, or create the first. */
  me: MeRecord | null
  /** Why the last check told nothing. What was known before holds on. */
  error: { code: string; message: string } | null
  /** When the access was last confirmed. */
  checkedAt: string | null
  checking: boolean
  workspaces: WorkspaceSummary[]
  /** The name of the workspace that somebody took the user out of. */
  removedFrom: string | null
}

const START: WorkspaceState = {
  status: 'loading',
  me: null,
  error: null,
  checkedAt: null,
  checking: true,
  workspaces: [],
  removedFrom: null,
}

type WorkspaceBridge = NonNullable<Window['plovin']>['workspace']

const NO_ANSWER = 'The Pipeline API didn’t answer.'

/** These tell that the access isn't what it was taken for. */
const CHECK_AGAIN: ReadonlySet<string> = new Set(['conflict', 'forbidden', 'workspace_invitation_required'])

/** These close a workspace that was open; any other failure only says that nobody could tell. */
const REFUSED: ReadonlySet<string> = new Set([ACCESS_DENIED, 'forbidden'])

async function ask<T>(
  request: (bridge: WorkspaceBridge) => Promise<Result<T>>,
  failure = NO_ANSWER,
): Promise<Result<T>> {
  try {
    return await request(window.plovin!.workspace)
  } catch {
    return { ok: false, error: { code: 'internal_error', message: failure } }
  }
}

const accessState = (access: WorkspaceAccess): Omit<WorkspaceState, 'checking'> => {
  const me = access.status === 'invitation_required' ? null : access.me
  return {
    status: access.status,
    me,
    error: null,
    checkedAt: new Date().toISOString(),
    workspaces: (access.status === 'invitation_required' ? access.workspaces : access.me.workspaces) ?? [],
    removedFrom: (access.status === 'invitation_required' && access.removedFrom) || null,
  }
}

function operationsOn(
  change: (next: (last: WorkspaceState) => WorkspaceState) => void,
  sessionEnded: (reason: string) => unknown,
) {
  let asked = 0
  let shown = 0
  /**
   * Requests may overtake each other: an answer to an older one than is shown says nothing new. A change of the
   * workspace takes its turn when it is done, so that no check that was on its way undoes it.
   */
  const inTurn = () => {
    const turn = ++asked
    return (answer: Result<WorkspaceAccess>, isLost = false) => {
      if (turn < shown) return
      shown = turn
      if (answer.ok) {
        const next = accessState(answer.data)
        setApiCacheScope(next.me?.user.id, next.me?.workspace?.id)
        change(last => ({ ...last, ...next }))
      } else if (answer.error.code === 'unauthorized') {
        sessionEnded(answer.error.message)
      } else {
        const { error } = answer
        const closes = isLost || REFUSED.has(error.code)
        change(last => ({ ...last, error, status: last.me && !closes ? last.status : 'error' }))
      }
    }
  }

  async function check(isLost: boolean) {
    const take = inTurn()
    change(last => ({ ...last, checking: true }))
    const answer = await ask(bridge => bridge.resolve())
    change(last => ({ ...last, checking: false }))
    take(answer, isLost)
    return answer
  }
  const refresh = () => check(false)

  return {
    refresh,
    /** The workspace is selected no more: what its screens ask for would be answered from another. */
    accessLost: () => check(true),
    async createWorkspace(name: string) {
      const answer = await ask(bridge => bridge.create(name))
      if (answer.ok) inTurn()(answer)
      else if (CHECK_AGAIN.has(answer.error.code)) await refresh()
      return answer
    },
    async switchWorkspace(id: string) {
      const answer = await ask(bridge => bridge.select(id), 'Couldn’t switch workspaces.')
      if (answer.ok) inTurn()(answer)
      return answer
    },
    async reloadWorkspaces() {
      const answer = await ask(bridge => bridge.list())
      if (!answer.ok || answer.data.length === 0) return
      change(last => {
        const currentId = last.me?.workspace?.id
        const workspaces = currentId
          ? answer.data.map(each => ({ ...each, isCurrent: each.id === currentId }))
          : answer.data
        return { ...last, workspaces }
      })
    },
  }
}

interface Workspace extends WorkspaceState, ReturnType<typeof operationsOn> {
  current: WorkspaceSummary | null
}

const WorkspaceContext = createContext<Workspace | null>(null)

export function WorkspaceProvider({ children }: { children: ReactNode }) {
  const { sessionEnded } = useAuth()
  const [state, setState] = useState(START)
  const [operations] = useState(() => operationsOn(setState, sessionEnded))
  const { refresh, accessLost } = operations

  useEffect(() => {
    void refresh()
    return window.plovin?.workspace.onAccessLost(accessLost)
  }, [refresh, accessLost])
  useEffect(() => window.plovin?.workspace.onRoleChanged(() => void refresh()), [refresh])
  useOnReconnect(() => {
    if (state.error) void refresh()
  })

  const workspace = useMemo(
    () => ({ ...state, ...operations, current: currentOf(state) }),
    [state, operations],
  )
  return <WorkspaceContext value={workspace}>{children}</WorkspaceContext>
}

/** The list may lack the workspace that is open; then what is known of it has to do. */
function currentOf({ me, workspaces }: WorkspaceState): WorkspaceSummary | null {
  if (!me?.workspace) return null
  const { id, name, kind } = me.workspace
  return (
    workspaces.find(workspace => workspace.id === id) ?? {
      id,
      name,
      kind: kind ?? (me.access.organization ? 'organization' : 'personal'),
      role: me.membership?.role ?? 'reviewer',
      isOwner: false,
      isCurrent: true,
      available: true,
      reason: null,
    }
  )
}

export function useWorkspace(): Workspace {
  const workspace = useContext(WorkspaceContext)
  if (!workspace) throw new Error('useWorkspace must be used within WorkspaceProvider')
  return workspace
}
