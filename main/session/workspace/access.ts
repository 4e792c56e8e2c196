// Which workspace the user works in: found at the start, created, listed and switched.

import { ACCESS_DENIED, NOT_A_MEMBER } from '../../../common/refusals'
import { isRole } from '../../../common/roles'
import { fail, ok, type Result } from '../../core/result'
import { describeWork, type WorkItem, workInFlight } from '../../core/work-guard'
import type { MeRecord, WorkspaceSummary } from '../account-records'
import { call } from '../service/client'
import { quietly } from './access-lost'
import {
  activeUser,
  holdWorkspace,
  inWorkspace,
  isWorkspaceId,
  selectedWorkspaceId,
  selection,
} from './active'
import * as choices from './choices'
import { noName } from './members'
import { readMe } from './membership'

export type WorkspaceAccess =
  | { status: 'ready' | 'setup_required'; me: MeRecord }
  /**
   * The user has no workspace to work in. `workspaces`: those that they are a member of and can't open. `removedFrom`: the
   * name of the workspace that somebody has removed them from.
   */
  | { status: 'invitation_required'; workspaces?: WorkspaceSummary[]; removedFrom?: string }

/** Leaves the selected workspace. The function that it answers comes back to it. */
type Leave = () => Promise<() => void>

let leave: Leave = async () => () => {}

/** For team presence: others see the user leave before a switch or a sign-out, and come back when a switch fails. */
export function onWorkspaceSwitch(next: Leave): void {
  leave = next
}

/** To be called before signing out, since only a signed-in user can tell that they leave. */
export const leaveWorkspace = async (): Promise<void> => void (await leave())

/**
 * The workspace to work in: the selected one, or else the user's last choice, or else the one that the service names. The answer says it
 * when there is none any more, so `quietly` keeps the window from being told besides.
 */
export const resolve = (): Promise<Result<WorkspaceAccess>> =>
  quietly(async () => toAccess(await currentMe()))

export async function create(name: string): Promise<Result<WorkspaceAccess>> {
  if (!name.trim()) return noName()
  const created = await call<MeRecord>('POST', '/workspace', { name: name.trim() })
  return toAccess(created.ok ? ok(hold(normal(created.data))) : created)
}

export async function list(): Promise<Result<WorkspaceSummary[]>> {
  const listed = await call<unknown>('GET', '/workspaces')
  // A service that doesn't know this route has no workspaces to choose from.
  if (!listed.ok) return listed.error.code === 'not_found' ? ok([]) : listed
  return ok(summaries((listed.data as { workspaces?: unknown } | null)?.workspaces ?? listed.data))
}

let lastSwitch: Promise<unknown> = Promise.resolve()

/** Switches to a workspace. One switch begins when the last one has ended, so that the user's last choice counts. */
export function select(workspaceId: unknown): Promise<Result<WorkspaceAccess>> {
  const access = lastSwitch.then(() => selectNow(workspaceId))
  lastSwitch = access.catch(() => {})
  return access
}

async function selectNow(workspaceId: unknown): Promise<Result<WorkspaceAccess>> {
  if (!isWorkspaceId(workspaceId)) return fail('validation_failed', 'Pick a workspace.')
  if (workspaceId === selectedWorkspaceId()) return resolve()
  const work = workInFlight()
  if (work.length) return fail('work_running', stillRunning(work))
  return quietly(async () => {
    const comeBack = await leave().catch(() => () => {})
    const me = await inWorkspace(workspaceId, readNormal)
    if (me.ok && me.data.workspace?.id === workspaceId) return toAccess(ok(hold(me.data)))
    comeBack()
    if (!me.ok && me.error.code !== ACCESS_DENIED) return me
    const details = me.ok ? undefined : me.error.data
    const message =
      details?.reason === NOT_A_MEMBER
        ? 'You’re no longer a member of this workspace.'
        : 'This workspace can’t be opened right now.'
    return fail(ACCESS_DENIED, message, details)
  })
}

const stillRunning = (work: WorkItem[]) =>
  work.length === 1
    ? `${describeWork(work[0]!)} is still running in this workspace. Wait for it to finish or stop it, then switch workspaces.`
    : `${work.length} pipeline stages are still running in this workspace. Wait for them to finish or stop them, then switch workspaces.`

/** Who the user is in the workspace to work in, which becomes the selected one. */
async function currentMe(): Promise<Result<MeRecord>> {
  const selectionBefore = selection()
  const answer = await readNormal()
  const me = answer.ok ? ok(await withLastChoice(answer.data)) : answer
  // The user has switched, another one has signed in, or the workspace was refused: the answer is about what was before.
  if (selection() !== selectionBefore) return currentMe()
  return me.ok ? ok(hold(me.data)) : me
}

/**
 * For a user who has just signed in: their record in the workspace that they chose the last time, if that can be opened.
 * Later, the selected workspace is their choice.
 */
async function withLastChoice(me: MeRecord): Promise<MeRecord> {
  const userId = me.user?.id
  const choice = userId && userId !== activeUser() ? choices.get(userId) : null
  if (!choice || choice === me.workspace?.id) return me
  if (!me.workspaces.some(({ id, available }) => id === choice && available)) return me
  const chosen = await inWorkspace(choice, readNormal)
  if (chosen.ok && chosen.data.workspace?.id === choice) return chosen.data
  if (!chosen.ok && chosen.error.code === ACCESS_DENIED) choices.clear(userId, choice)
  return me
}

async function readNormal(): Promise<Result<MeRecord>> {
  const me = await readMe()
  return me.ok ? ok(normal(me.data)) : me
}

/** Makes the record's workspace the selected one. As long as nobody has created one, only the user is noted. */
function hold(me: MeRecord): MeRecord {
  const userId = me.user?.id
  if (userId && me.workspace) choices.set(userId, me.workspace.id)
  else if (userId) holdWorkspace(selectedWorkspaceId(), userId)
  return me
}

async function toAccess(me: Result<MeRecord>): Promise<Result<WorkspaceAccess>> {
  if (me.ok) {
    const status = me.data.access?.status === 'setup_required' ? 'setup_required' : 'ready'
    return ok({ status, me: me.data })
  }
  if (me.error.code !== 'workspace_invitation_required') return me
  const workspacesInError = summaries(me.error.data?.workspaces)
  const listed = workspacesInError.length ? ok(workspacesInError) : await list()
  const workspaces = listed.ok && listed.data.length ? listed.data : undefined
  const removedFrom = textOf(me.error.data?.removedFrom) ?? undefined
  return ok({ status: 'invitation_required', workspaces, removedFrom })
}

/** The record with a valid list of workspaces, whatever the service has sent. */
const normal = (me: MeRecord): MeRecord => ({
  ...me,
  workspaces: summaries(me.workspaces).map(summary =>
    me.workspace ? { ...summary, isCurrent: summary.id === me.workspace.id } : summary,
  ),
})

function summaries(list: unknown): WorkspaceSummary[] {
  if (!Array.isArray(list)) return []
  return list
    .filter(item => isWorkspaceId(item?.id))
    .map(({ id, name, kind, role, isOwner, isCurrent, available, reason }) => ({
      id,
      name: textOf(name) ?? 'Workspace',
      kind: kind === 'organization' ? kind : 'personal',
      role: isRole(role) ? role : 'reviewer',
      isOwner: isOwner === true,
      isCurrent: isCurrent === true,
      available: available !== false,
      reason: textOf(reason) ?? (available === false ? 'unavailable' : null),
    }))
}

const textOf = (value: unknown) => (typeof value === 'string' && value.trim() ? value : null)
