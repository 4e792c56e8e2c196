// What AI teammates have to say: that they wait, have answered, or have handed on their work.

import type { InboxTarget, Teammate } from '../records'
import { tell } from './tell'
import { clip } from './words'

type Mate = Pick<Teammate, 'id' | 'name' | 'roleTitle'>

const talkOpen = ({ id }: Pick<Mate, 'id'>): InboxTarget => ({
  type: 'route',
  href: `/agentic-team?talk=${encodeURIComponent(id)}`,
})

const joined = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' · ')

/** Where a teammate waits and nobody has said what for. */
export const DEFAULT_WAIT = 'A decision is needed at the gate.'

/** `id`: of this wait. */
export const notifyWaitingHuman = (teammate: Pick<Mate, 'id' | 'name'>, reason: string | null, id?: string) =>
  tell({
    pref: 'waitingOnHuman',
    id,
    title: `${teammate.name} is waiting on you`,
    body: reason || DEFAULT_WAIT,
    inbox: {
      kind: 'waiting_on_you',
      meta: joined('Agentic team', teammate.name),
      tone: 'warning',
      icon: 'hand',
      actionLabel: 'Review',
      actionIcon: 'scan-search',
      open: talkOpen(teammate),
    },
  })

export const notifyTeammateReply = (
  teammate: Mate,
  reply: string,
  { projectName, stageName }: { projectName?: string | null; stageName?: string | null } = {},
) =>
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
