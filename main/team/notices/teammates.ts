// What AI teammates have to say: that they wait, have answered, or have handed on their work.

import { windowInFront } from '../../core/window'
import { isEventId } from '../event-id'
import type { Teammate } from '../records'
import { settleWaits } from './inbox'
import { tell } from './tell'
import { clip } from './words'

type Mate = Pick<Teammate, 'id' | 'name' | 'roleTitle'>

const talkOpen = ({ id }: Pick<Mate, 'id'>) => ({
  type: 'route' as const,
  href: `/agentic-team?talk=${encodeURIComponent(id)}`,
})

/** Whether the user has the talk with them before their eyes. */
const isTalkingWith = (teammate: Pick<Mate, 'id'>): boolean =>
  windowInFront()?.url.endsWith(`#${talkOpen(teammate).href}`) ?? false

const joined = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' · ')

/** Where a teammate waits and nobody has said what for. */
export const DEFAULT_WAIT = 'A decision is needed at the gate.'

interface Wait {
  /** Names this wait. */
  id?: string
  /** What it is about. */
  projectName?: string
  stageName?: string
}

export function notifyWaitingHuman(
  teammate: Pick<Mate, 'id' | 'name'>,
  reason: string | null,
  { id, projectName, stageName }: Wait = {},
) {
  const body = reason || DEFAULT_WAIT
  const place = joined(projectName, stageName)
  return tell({
    pref: 'waitingOnHuman',
    id,
    title: `${teammate.name} is waiting on you`,
    body,
    desktopBody: place ? `${place} — ${body}` : body,
    inbox: {
      kind: 'waiting_on_you',
      meta: joined('Agentic team', teammate.name, place),
      tone: 'warning',
      icon: 'hand',
      actionLabel: 'Review',
      actionIcon: 'scan-search',
      open: talkOpen(teammate),
    },
  })
}

/** Who talks with a teammate knows what they have asked. What an assignment waits for ends with that. */
export const settleTalk = (teammate: Pick<Mate, 'id'>): void =>
  settleWaits(
    ({ id, open }) => open.type === 'route' && open.href === talkOpen(teammate).href && !isEventId(id),
  )

export const notifyTeammateReply = (
  teammate: Mate,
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
      meta: joined(projectName, teammate.name, stageName || teammate.roleTitle),
      tone: 'accent',
      icon: 'bot',
      actionLabel: 'Open',
      actionIcon: 'message-square',
      open: talkOpen(teammate),
    },
  })

export const notifyHandoff = (
  from: Pick<Mate, 'name'>,
  to: Mate,
  { projectName, stageName }: { projectName: string; stageName: string },
) =>
  tell({
    pref: 'handoffs',
    title: `${from.name} handed ${stageName} to ${to.name}`,
    body: `${stageName} on ${projectName} is with ${to.name} now.`,
    inbox: {
      kind: 'agent',
      meta: joined(projectName, to.name, to.roleTitle),
      tone: 'accent',
      icon: 'git-merge',
      actionLabel: 'Open',
      actionIcon: 'arrow-right',
      open: talkOpen(to),
    },
  })
