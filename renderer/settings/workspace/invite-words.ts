/** The notices after an invite: who was invited, and whom the user still has to tell because no e-mail went out. */
import type { WorkspaceMember } from '../../../main/session/account-records'
import { OS } from '../../ui/format'

type Invited = Pick<WorkspaceMember, 'email' | 'inviteEmailedAt'>

const emailsOf = (members: Invited[]) => members.map(({ email }) => email).join(', ')

function notMailed(members: Invited[]): string {
  const isOne = members.length === 1
  return `No e-mail went out to ${emailsOf(members)}: copy the ${isOne ? 'invite' : 'invites'} under Settings → Workspace → Members, and pass ${isOne ? 'it' : 'them'} on.`
}

/** For a workspace on this computer alone. Nobody can open an invite elsewhere, so there is none to send. */
const signInHere = (members: Invited[]) =>
  `${emailsOf(members)} can sign in on ${OS.thisDevice}: “Forgot password?” lets them choose a password.`

interface InviteOptions {
  /** Whether the workspace is on this computer alone. */
  onOwnComputer?: boolean
  /** Members whose invites the user has copied already, to send them on. */
  passedOn?: Invited[]
}

export function invitedMessage(
  members: Invited[],
  role: string,
  { onOwnComputer, passedOn = [] }: InviteOptions = {},
) {
  const whoAsWhat = `Invited ${emailsOf(members)} as ${role}.`
  if (onOwnComputer) return `${whoAsWhat} ${signInHere(members)}`

  const mailed = members.filter(member => member.inviteEmailedAt)
  if (mailed.length === members.length) return `${whoAsWhat} We e-mailed the invite; it’s valid for 7 days.`

  const untold = members.filter(member => !member.inviteEmailedAt && !passedOn.includes(member))
  return [
    whoAsWhat,
    'The invite is valid for 7 days.',
    ...(mailed.length > 0 ? [`We e-mailed it to ${emailsOf(mailed)}.`] : []),
    ...(untold.length > 0 ? [notMailed(untold)] : []),
  ].join(' ')
}

export function resentMessage(member: Invited, { onOwnComputer = false } = {}): string {
  const renewed = `Invite to ${member.email} renewed for 7 days.`
  if (onOwnComputer) return `${renewed} ${signInHere([member])}`
  return `${renewed} ${member.inviteEmailedAt ? 'We e-mailed it again.' : notMailed([member])}`
}
