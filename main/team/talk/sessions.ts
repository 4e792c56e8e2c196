// Remembers with which session of its agent a teammate goes on, so that the agent still knows the conversation. It is forgotten when the
// application ends or the user begins a new conversation.

interface Session {
  id: string
  /** Id of the last message that the agent was told. */
  lastMessageId: string
}

/** The sessions, as "teammate:assignment:folder". */
const sessions = new Map<string, Session>()
/**
 * How often each teammate's conversation was begun anew. When that has changed during an answer, the answer's session belongs to the
 * earlier conversation, and isn't kept.
 */
const rounds = new Map<string, number>()

const roundOf = (teammateId: string) => rounds.get(teammateId) ?? 0

export function sessionOf(teammateId: string, assignmentId: string | undefined, folder: string) {
  const key = `${teammateId}:${assignmentId ?? 'none'}:${folder}`
  const round = roundOf(teammateId)
  return {
    ...(sessions.get(key) ?? { id: null, lastMessageId: null }),
    /** Lets the next message go on with this session. Null: the agent has none. */
    keep(id: string | null, lastMessageId: string) {
      if (id && roundOf(teammateId) === round) sessions.set(key, { id, lastMessageId })
    },
  }
}

export function forgetSessions(teammateId: string): void {
  rounds.set(teammateId, roundOf(teammateId) + 1)
  for (const key of [...sessions.keys()]) {
    if (key.startsWith(`${teammateId}:`)) sessions.delete(key)
  }
}
