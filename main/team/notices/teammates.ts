// Words the notices about AI teammates: that one waits for the user, has answered, or has got new work.

import { windowInFront } from '../../core/window'
import { isEventId } from '../event-id'
import type { Teammate } from '../records'
import { settleWaits } from './inbox'
import { tell } from './tell'
import { clip } from './words'

type NamedTeammate = Pick<Teammate, 'id' | 'name' | 'roleTitle'>

/** Opens the conversation with a teammate. */
const talkOpen = ({ id }: Pick<NamedTeammate, 'id'>) => ({
  type: 'route' as const,
  href: `/agentic-team?talk=${encodeURIComponent(id)}`,
})

/** Whether the user has the conversation with the teammate on the screen. */
const isTalkingWith = (teammate: Pick<NamedTeammate, 'id'>): boolean =>
  windowInFront()?.url.endsWith(`#${talkOpen(teammate).href}`) ?? false

const joinParts = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' · ')

/** The reason that is shown when a teammate waits and hasn't said what for. */
export const DEFAULT_WAIT = 'A decision is needed at the gate.'

interface Wait {
  /** Stands for this wait: each is told only once. */
  id?: string
  projectName?: string
  stageName?: string
}

export function notifyWaitingHuman(
  teammate: Pick<NamedTeammate, 'id' | 'name'>,
  reason: string | null,
  { id, projectName, stageName }: Wait = {},
) {
  const body = reason || DEFAULT_WAIT
  const place = joinParts(projectName, stageName)
  return tell({
    pref: 'waitingOnHuman',
    id,
    title: `${teammate.name} is waiting on you`,
    body,
    desktopBody: place ? `${place} — ${body}` : body,
    inbox: {
      kind: 'waiting_on_you',
      meta: joinParts('Agentic team', teammate.name, place),
      tone: 'warning',
      icon: 'hand',
      actionLabel: 'Review',
      actionIcon: 'scan-search',
      open: talkOpen(teammate),
    },
  })
}

/**
 * Takes a teammate's questions off the list of what waits for the user, who is talking with them now. The waits of assignments stay: they
 * are over only when the assignment goes on. Their ids are those of events.
 */
export const settleTalk = (teammate: Pick<NamedTeammate, 'id'>): void =>
  settleWaits(
    ({ id, open }) => open.type === 'route' && open.href === talkOpen(teammate).href && !isEventId(id),
  )

export const notifyTeammateReply = (
  teammate: NamedTeammate,
  reply: string,
  { projectName, stageName }: { projectName?: string | null; stageName?: string | null } = {},
) =>
  !isTalkingWith(teammate) &&
  tell({
    pref: 'teammateReplies',
    title: `${teammate.name} replied in Talk`,
    body: clip(reply) || 'Sent a reply.',
    inbox: {
      kind: 'agent',
      meta: joinParts(projectName, teammate.name, stageName || teammate.roleTitle),
      tone: 'accent',
      icon: 'bot',
      actionLabel: 'Open',
      actionIcon: 'message-square',
      open: talkOpen(teammate),
    },
  })

export const notifyHandoff = (
  from: Pick<NamedTeammate, 'name'>,
  to: NamedTeammate,
  { projectName, stageName }: { projectName: string; stageName: string },
) =>
  tell({
    pref: 'handoffs',
    title: `${from.name} handed ${stageName} to ${to.name}`,
    body: `${stageName} on ${projectName} is with ${to.name} now.`,
    inbox: {
      kind: 'agent',
      meta: joinParts(projectName, to.name, to.roleTitle),
      tone: 'accent',
      icon: 'git-merge',
      actionLabel: 'Open',
      actionIcon: 'arrow-right',
      open: talkOpen(to),
    },
  })
