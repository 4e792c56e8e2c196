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
  /** Why the last check has failed. What was known before is still shown. */
  error: { code: string; message: string } | null
  /** When the access was last confirmed. */
  checkedAt: string | null
  checking: boolean
  workspaces: WorkspaceSummary[]
  /** The name of the workspace that somebody took the user out of. */
  removedFrom: string | null
}

const LOADING: WorkspaceState = {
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

/** When creating a workspace is refused with one of these, the user's access isn't what was shown: it is checked again. */
const NEEDS_CHECK: ReadonlySet<string> = new Set(['conflict', 'forbidden', 'workspace_invitation_required'])

/** A check that fails with one of these closes the open workspace. After any other failure the workspace stays open. */
const CLOSES_WORKSPACE: ReadonlySet<string> = new Set([ACCESS_DENIED, 'forbidden'])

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

/** What the screens are told of the answer to a check. */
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

function createOperations(
  change: (next: (last: WorkspaceState) => WorkspaceState) => void,
  sessionEnded: (reason: string) => unknown,
) {
  let lastTurn = 0
  let shownTurn = 0

  /**
   * To be called before a check. The function that it returns shows the answer, unless that of a later turn is shown already:
   * requests may overtake each other. A change of the workspace takes its turn only when it is done, so that no check that was on
   * its way undoes it.
   */
  const takeTurn = () => {
    const turn = ++lastTurn
    return (answer: Result<WorkspaceAccess>, { isAccessLost = false } = {}) => {
      if (turn < shownTurn) return
      shownTurn = turn

      if (answer.ok) {
        const next = accessState(answer.data)
        setApiCacheScope(next.me?.user.id, next.me?.workspace?.id)
        change(last => ({ ...last, ...next }))
      } else if (answer.error.code === 'unauthorized') {
        sessionEnded(answer.error.message)
      } else {
        const { error } = answer
        const closesWorkspace = isAccessLost || CLOSES_WORKSPACE.has(error.code)
        change(last => ({ ...last, error, status: last.me && !closesWorkspace ? last.status : 'error' }))
      }
    }
  }

  async function check({ isAccessLost = false } = {}) {
    const showAnswer = takeTurn()
    change(last => ({ ...last, checking: true }))
    const answer = await ask(bridge => bridge.resolve())
    change(last => ({ ...last, checking: false }))
    showAnswer(answer, { isAccessLost })
    return answer
  }
  const refresh = () => check()

  return {
    refresh,
    /** For when the main process has left the workspace: its screens mustn't stay, since they would get another one's data. */
    accessLost: () => check({ isAccessLost: true }),
    async createWorkspace(name: string) {
      const answer = await ask(bridge => bridge.create(name))
      if (answer.ok) takeTurn()(answer)
      else if (NEEDS_CHECK.has(answer.error.code)) await refresh()
      return answer
    },
    async switchWorkspace(id: string) {
      const answer = await ask(bridge => bridge.select(id), 'Couldn’t switch workspaces.')
      if (answer.ok) takeTurn()(answer)
      return answer
    },
    async reloadWorkspaces() {
      const answer = await ask(bridge => bridge.list())
      if (!answer.ok || answer.data.length === 0) return
      change(last => {
        const currentId = last.me?.workspace?.id
        const workspaces = currentId
          ? answer.data.map(workspace => ({ ...workspace, isCurrent: workspace.id === currentId }))
          : answer.data
        return { ...last, workspaces }
      })
    },
  }
}

interface Workspace extends WorkspaceState, ReturnType<typeof createOperations> {
  current: WorkspaceSummary | null
}

const WorkspaceContext = createContext<Workspace | null>(null)

export function WorkspaceProvider({ children }: { children: ReactNode }) {
  const { sessionEnded } = useAuth()
  const [state, setState] = useState(LOADING)
  const [operations] = useState(() => createOperations(setState, sessionEnded))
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

/** The open workspace, as the list has it. The list may lack it: then it is made of what else is known. */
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
