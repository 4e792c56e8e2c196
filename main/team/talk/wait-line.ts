// The lines by which an agent says that a person has to decide, or has decided.

import { DEFAULT_WAIT } from '../notices'

const WAIT_LINE = /^WAIT_ON_HUMAN:\s*(?!WAIT_ON_HUMAN:)(.*)$/gim
const WAIT_REASON_MAX = 240

/** By it an agent passes on that the person has approved: the application asks them whether they have. */
const APPROVAL_LINE = /^[ \t]*HUMAN_APPROVES[ \t]*$/gm

export function takeApproval(reply: string): { text: string; approves: boolean } {
  const approves = reply.search(APPROVAL_LINE) >= 0
  return { text: approves ? reply.replace(APPROVAL_LINE, '').trim() || 'All right.' : reply, approves }
}

/** The reply without such lines, and the reason of the last one. */
export function takeWaitOnHuman(reply: string): { text: string; reason: string | null } {
  const reasons = [...reply.matchAll(WAIT_LINE)].map(([, reason = '']) => clipReason(reason))
  const text = reply
    .replace(WAIT_LINE, '')
    .replace(/(?:\r?\n){3,}/g, '\n\n')
    .trim()
  return {
    text: text || 'Signaled the paired person. Your card is on Waiting on a human.',
    reason: reasons.at(-1) ?? null,
  }
}

const clipReason = (reason: string): string =>
  reason
    .trim()
    .slice(0, WAIT_REASON_MAX)
    .replace(/[\uD800-\uDBFF]$/, '') || DEFAULT_WAIT
