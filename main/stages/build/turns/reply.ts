// What the agent has answered to the user's messages: found among all that it says in a turn, and put into the task's
// conversation.

import { randomUUID } from 'node:crypto'
import type { TurnEvent } from '../../../agents'
import type { Run } from '../../../session/records'
import { replyText } from '../agent/outcome'
import type { Stage06Memory } from '../phases/memory'
import type { CommitInfo, PhaseRow, ReplyKind, TaskMessage, TaskRow } from '../phases/records'
import { log, ofPhase } from '../phases/store'

const LONGEST = 4000

const WITHOUT_WORDS: Partial<Record<ReplyKind, string>> = { changed: 'Done.', noted: 'Noted.' }

export interface NewReply {
  /** The messages that it answers. */
  to: readonly TaskMessage[]
  kind: ReplyKind
  text: string
  question?: string | null
  commit?: CommitInfo | null
  /** What the task has changed, when that is more now. */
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
  { to, kind, text, question = null, commit = null, files, ...rest }: NewReply,
): void =>
  log(record, run, {
    type: 'reply',
    ...ofPhase(row),
    task: task.vaskId,
    id: randomUUID(),
    to: to.map(({ id }) => id),
    kind,
    text: (text.trim() || (WITHOUT_WORDS[kind] ?? '')).slice(0, LONGEST),
    question,
    commit,
    files,
    costUsd: rest.costUsd ?? 0,
    tokens: rest.tokens ?? 0,
    sessionId: rest.sessionId ?? null,
  })

/** `said`: what was handed to the agent while it works, word for word. */
export function replyCollector(said: ReadonlyMap<string, TaskMessage> = new Map()) {
  const texts: string[] = []
  const read = new Set<TaskMessage>()
  let isBegun = false
  let from: number | null = null
  const startNow = () => {
    from ??= texts.length
  }
  return {
    read,
    /** What the agent says from here on belongs to the reply. */
    startNow,
    /** The agent is asked once more. What comes before it begins isn't its own. */
    again() {
      isBegun = false
    },
    feed({ type, subtype, isReplay, parent_tool_use_id, message }: TurnEvent): void {
      const { content } = (message ?? {}) as { content?: unknown }
      if (type === 'system' && subtype === 'init') isBegun = true
      if (type === 'user' && isReplay) {
        const heard = typeof content === 'string' ? said.get(content) : undefined
        if (!heard) return
        read.add(heard)
        startNow()
      }
      // Before its beginning, a session repeats what was said in it earlier.
      if (!isBegun || type !== 'assistant' || parent_tool_use_id || !Array.isArray(content)) return
      for (const item of content) {
        if (item?.type === 'text' && typeof item.text === 'string' && item.text.trim()) {
          texts.push(item.text.trim())
        }
      }
    },
    reply: (): string => replyText(from === null ? '' : texts.slice(from).join('\n\n')),
  }
}
