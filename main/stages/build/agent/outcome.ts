// Reads the last word of an agent's turn: a line such as "COMMIT: feat: add the cart" or "BLOCKED: the key is missing".

import { shortened } from '../../../core/process'

const MARKER = /^(COMMIT|BLOCKED|QUESTION):[*_]*\s*(.+)$/i

/** Agents like to write the line in bold, as a quote or as code. */
const MARKED_LINE = /^[*_`>\s]*(?:COMMIT|BLOCKED|QUESTION):/i

/** In characters. The expressions below take too long on much longer lines, and nobody is shown that much. */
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

/** Only the last such line counts. `longest`: how much of a reason or question is taken, in characters. */
export function parseOutcome(text: string, longest?: number): AgentOutcome {
  const none: AgentOutcome = { subject: null, blocked: null, question: null }
  for (const line of text.split(/\r?\n/).reverse()) {
    if (!MARKED_LINE.test(line)) continue
    const bare = line
      .slice(0, LONGEST_LINE)
      .replace(/^[*_`>\s]+/, '')
      .replace(/[*_`\s]+$/, '')
    const [, marker = '', afterMarker = ''] = MARKER.exec(bare) ?? []
    const value = afterMarker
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

/** What the user reads of the agent's answer: all but the lines that are meant for the application. */
export function replyText(text: string): string {
  const reply = text
    .split('\n')
    .filter(line => !MARKED_LINE.test(line))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  return shortened(reply, LONGEST.reply)
}
