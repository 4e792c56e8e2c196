/** What became of an invite: who was invited, and who has to be told by the user because no mail went out. */
import type { WorkspaceMember } from '../../../main/session/account-records'

type Invited = Pick<WorkspaceMember, 'email' | 'inviteEmailedAt'>

const listed = (members: Invited[]) => members.map(({ email }) => email).join(', ')

const notMailed = (members: Invited[]) =>
  `We couldn’t e-mail the invite to ${listed(members)}: ask them to sign in to Arbenza with ${members.length === 1 ? 'that address' : 'those addresses'}.`

export function invitedMessage(members: Invited[], role: string) {
  const invited = `Invited ${listed(members)} as ${role}.`
  const missed = members.filter(member => !member.inviteEmailedAt)
  if (missed.length === 0) return `${invited} We e-mailed the invite; it’s valid for 7 days.`
  const mailed = members.filter(member => member.inviteEmailedAt)
  return [
    invited,
    'The invite is valid for 7 days.',
    ...(mailed.length > 0 ? [`We e-mailed it to ${listed(mailed)}.`] : []),
    notMailed(missed),
  ].join(' ')
}

export const resentMessage = (member: Invited) =>
  `Invite to ${member.email} renewed for 7 days. ${member.inviteEmailedAt ? 'We e-mailed it again.' : notMailed([member])}`
