// Finds the agent's answer to the user's messages among all that it says in a turn, and puts it into the task's conversation.

import { randomUUID } from 'node:crypto'
import type { TurnEvent } from '../../../agents'
import type { Run } from '../../../session/records'
import { replyText } from '../agent/outcome'
import type { Stage06Memory } from '../phases/memory'
import type { CommitInfo, PhaseRow, ReplyKind, TaskMessage, TaskRow } from '../phases/records'
import { log, ofPhase } from '../phases/store'

const LONGEST_REPLY = 4000

/** What the user reads when the agent has said nothing. */
const DEFAULT_TEXT: Partial<Record<ReplyKind, string>> = { changed: 'Done.', noted: 'Noted.' }

export interface NewReply {
  /** The messages that it answers. */
  to: readonly TaskMessage[]
  kind: ReplyKind
  text: string
  question?: string | null
  commit?: CommitInfo | null
  /** All files that the task has changed, when the reply comes with further changes. */
  files?: string[]
  costUsd?: number
  tokens?: number
  sessionId?: string | null
}

export const logReply = (
  record: Stage06Memory,
  run: Run,
  row: PhaseRow,
  task: TaskRow,
  { to, kind, text, question = null, commit = null, files, ...spent }: NewReply,
): void =>
  log(record, run, {
    type: 'reply',
    ...ofPhase(row),
    task: task.vaskId,
    id: randomUUID(),
    to: to.map(({ id }) => id),
    kind,
    text: (text.trim() || (DEFAULT_TEXT[kind] ?? '')).slice(0, LONGEST_REPLY),
    question,
    commit,
    files,
    costUsd: spent.costUsd ?? 0,
    tokens: spent.tokens ?? 0,
    sessionId: spent.sessionId ?? null,
  })

/**
 * Listens to a turn. `liveMessages` are the messages that are handed to the agent while it works, by the text that it gets: its
 * session repeats that text once the agent has read it, and what follows is the reply.
 */
export function replyCollector(liveMessages: ReadonlyMap<string, TaskMessage> = new Map()) {
  const texts: string[] = []
  const read = new Set<TaskMessage>()
  let hasSessionBegun = false
  /** The index of the reply's first text. Null: there is no reply yet. */
  let replyStart: number | null = null
  const startNow = () => {
    replyStart ??= texts.length
  }
  return {
    /** The live messages that the agent has read. */
    read,
    /** What the agent says from here on belongs to the reply. */
    startNow,
    /** To be called before the agent's next turn in the same session. */
    again() {
      hasSessionBegun = false
    },
    feed({ type, subtype, isReplay, parent_tool_use_id, message }: TurnEvent): void {
      const { content } = (message ?? {}) as { content?: unknown }
      if (type === 'system' && subtype === 'init') hasSessionBegun = true
      if (type === 'user' && isReplay) {
        const message = typeof content === 'string' ? liveMessages.get(content) : undefined
        if (!message) return
        read.add(message)
        startNow()
      }

      // Before it begins, a session repeats what was said in it earlier. What helpers of the agent say isn't for the user.
      const isAgentsWord = type === 'assistant' && !parent_tool_use_id
      if (!hasSessionBegun || !isAgentsWord || !Array.isArray(content)) return
      for (const item of content) {
        if (item?.type === 'text' && typeof item.text === 'string' && item.text.trim()) {
          texts.push(item.text.trim())
        }
      }
    },
    reply: (): string => replyText(replyStart === null ? '' : texts.slice(replyStart).join('\n\n')),
  }
}
