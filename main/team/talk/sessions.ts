// Which conversation of an agent a teammate goes on with. It is forgotten with the application, and when people begin anew.

interface Session {
  id: string
  /** The last message that its agent was told. */
  told: string
}

const sessions = new Map<string, Session>()
/** By teammate: a turn that ends after its conversation was forgotten keeps nothing. */
const rounds = new Map<string, number>()

const roundOf = (teammateId: string) => rounds.get(teammateId) ?? 0

export function sessionOf(teammateId: string, assignmentId: string | undefined, folder: string) {
  const key = `${teammateId}:${assignmentId ?? 'none'}:${folder}`
  const round = roundOf(teammateId)
  return {
    ...(sessions.get(key) ?? { id: null, told: null }),
    keep(id: string | null, told: string) {
      if (id && roundOf(teammateId) === round) sessions.set(key, { id, told })
    },
  }
}

export function forgetSessions(teammateId: string): void {
  rounds.set(teammateId, roundOf(teammateId) + 1)
  for (const key of [...sessions.keys()]) {
    if (key.startsWith(`${teammateId}:`)) sessions.delete(key)
  }
}
