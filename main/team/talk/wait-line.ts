// Finds in an agent's answer the lines by which it says that a person has to decide, or has approved.

import { DEFAULT_WAIT } from '../notices'

const WAIT_LINE = /^WAIT_ON_HUMAN:\s*(?!WAIT_ON_HUMAN:)(.*)$/gim
const WAIT_REASON_MAX = 240

/** The line by which an agent says that the person has approved. The application asks the person whether that is so. */
const APPROVAL_LINE = /^[ \t]*HUMAN_APPROVES[ \t]*$/gm

/** The reply without such lines, and whether there was one. */
export function takeApproval(reply: string): { text: string; approves: boolean } {
  const approves = reply.search(APPROVAL_LINE) >= 0
  return { text: approves ? reply.replace(APPROVAL_LINE, '').trim() || 'All right.' : reply, approves }
}

/** The reply without the lines that say what the agent waits for, and the reason in the last of them. Null: there was none. */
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
