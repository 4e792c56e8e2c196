/** What became of an invite: who was invited, and who has to be told by the user because no mail went out. */
import type { WorkspaceMember } from '../../../main/session/account-records'
import { OS } from '../../ui/format'

type Invited = Pick<WorkspaceMember, 'email' | 'inviteEmailedAt'>

const listed = (members: Invited[]) => members.map(({ email }) => email).join(', ')

const notMailed = (members: Invited[]) =>
  `No e-mail went out to ${listed(members)}: copy the ${members.length === 1 ? 'invite' : 'invites'} under Settings → Workspace → Members, and pass ${members.length === 1 ? 'it' : 'them'} on.`

/** There is no letter where nobody else can reach the services. */
const signInHere = (members: Invited[]) =>
  `${listed(members)} can sign in on ${OS.thisDevice}: “Forgot password?” lets them choose a password.`

interface Way {
  onOwnComputer?: boolean
  /** By the user, who has copied their invites. */
  passedOn?: Invited[]
}

export function invitedMessage(members: Invited[], role: string, { onOwnComputer, passedOn = [] }: Way = {}) {
  const invited = `Invited ${listed(members)} as ${role}.`
  if (onOwnComputer) return `${invited} ${signInHere(members)}`
  const mailed = members.filter(member => member.inviteEmailedAt)
  if (mailed.length === members.length) return `${invited} We e-mailed the invite; it’s valid for 7 days.`
  const missed = members.filter(member => !member.inviteEmailedAt && !passedOn.includes(member))
  return [
    invited,
    'The invite is valid for 7 days.',
    ...(mailed.length > 0 ? [`We e-mailed it to ${listed(mailed)}.`] : []),
    ...(missed.length > 0 ? [notMailed(missed)] : []),
  ].join(' ')
}

export const resentMessage = (member: Invited, onOwnComputer = false) =>
  `Invite to ${member.email} renewed for 7 days. ${
    onOwnComputer
      ? signInHere([member])
      : member.inviteEmailedAt
        ? 'We e-mailed it again.'
        : notMailed([member])
  }`
