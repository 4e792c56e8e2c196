/** What becomes of an invitation whose link was opened, and what is said about it. */
import type { Result } from '../../../main/core/result'
import type { WorkspaceSummary } from '../../../main/session/account-records'
import type { InviteLink } from '../../../main/session/links/parse'
import type { WorkspaceAccess } from '../../../main/session/workspace/access'

type Named = Pick<WorkspaceSummary, 'id' | 'name'>

type InviteOutcome =
  /** `elsewhere`: the application has only its own workspaces here, so the invitation is for a team's server. */
  | { kind: 'not_found'; elsewhere?: boolean }
  | { kind: 'unavailable'; workspace: Pick<WorkspaceSummary, 'name' | 'reason'> }
  | { kind: 'already_open' | 'switch'; workspace: Named }

export interface InviteNotice {
  tone: 'info' | 'success' | 'danger'
  text: string
  /** Offers to follow the link again, since that may go better. */
  retry?: true
}

const normalized = (email: string) => email.trim().toLowerCase()

export const isInvited = ({ email }: InviteLink, signedIn: string) =>
  normalized(email) !== '' && normalized(email) === normalized(signedIn)

export function inviteOutcome({ workspaceId }: InviteLink, access: WorkspaceAccess): InviteOutcome {
  const isInNone = access.status === 'invitation_required'
  const current = isInNone ? null : access.me.workspace
  const workspaces = isInNone ? access.workspaces : access.me.workspaces
  const workspace = workspaces?.find(({ id }) => id === workspaceId)
  if (workspace && !workspace.available) return { kind: 'unavailable', workspace }
  if (current?.id === workspaceId) return { kind: 'already_open', workspace: workspace ?? current }
  if (workspace) return { kind: 'switch', workspace }
  return { kind: 'not_found', elsewhere: !isInNone && access.me.onOwnComputer }
}

export const NOT_CONNECTED =
  'The workspace that you were invited to is on a team’s server, and this application isn’t connected to one. The invite says how.'

/** `switched` says how it went to open the workspace. Undefined: nobody has tried to. */
export function inviteNotice(outcome: InviteOutcome, switched?: Result<unknown>): InviteNotice {
  if (outcome.kind === 'not_found') {
    if (outcome.elsewhere) return { tone: 'info', text: NOT_CONNECTED }
    return {
      tone: 'info',
      text: 'This invite wasn’t found or has expired (invites last 7 days). Ask the workspace admin to resend it.',
    }
  }
  const invited = `You were invited to ${outcome.workspace.name}.`
  if (outcome.kind === 'unavailable') {
    const reason =
      outcome.workspace.reason === 'not_a_member'
        ? 'You’re no longer a member of this workspace.'
        : 'This workspace can’t be opened right now.'
    return { tone: 'info', text: `${invited} ${reason}` }
  }
  if (switched?.ok === false) return { tone: 'danger', text: `${invited} ${switched.error.message}` }
  return { tone: 'success', text: `Opened ${outcome.workspace.name}, the workspace you were invited to.` }
}
