// The last word of an agent's turn: a line that says whether there is something to commit, or what it needs.

import { shortened } from '../../../core/process'

/** Agents like to write it in bold. */
const MARKER = /^(COMMIT|BLOCKED|QUESTION):[*_]*\s*(.+)$/i
const MARKED_LINE = /^[*_`>\s]*(?:COMMIT|BLOCKED|QUESTION):/i

/** Far more than anybody is shown. */
const LONGEST_LINE = 10_000

const LONGEST = { commit: 300, blocked: 300, question: 1000, reply: 4000 }

/** At most one of them is set. */
export interface AgentOutcome {
  /** The commit's subject, as the agent proposes it. */
  subject: string | null
  /** What is missing, and what the user has to do. */
  blocked: string | null
  question: string | null
}

/** Only the last such line counts. */
export function parseOutcome(text: string, longest?: number): AgentOutcome {
  const none: AgentOutcome = { subject: null, blocked: null, question: null }
  for (const line of text.split(/\r?\n/).reverse()) {
    if (!MARKED_LINE.test(line)) continue
    const bare = line
      .slice(0, LONGEST_LINE)
      .replace(/^[*_`>\s]+/, '')
      .replace(/[*_`\s]+$/, '')
    const [, marker = '', rest = ''] = MARKER.exec(bare) ?? []
    const value = rest
      .trim()
      .replace(/^(["'])(.*)\1$/, '$2')
      // The closing backtick went with the marks above.
      .replace(/^`([^`]*)$/, '$1')
    if (!value) continue
    if (/^c/i.test(marker)) return { ...none, subject: value.slice(0, LONGEST.commit) }
    if (/^b/i.test(marker)) return { ...none, blocked: value.slice(0, longest ?? LONGEST.blocked) }
    return { ...none, question: value.slice(0, longest ?? LONGEST.question) }
  }
  return none
}

/** What the user reads of it. */
export function replyText(text: string): string {
  const reply = text
    .split('\n')
    .filter(line => !MARKED_LINE.test(line))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  return shortened(reply, LONGEST.reply)
}
