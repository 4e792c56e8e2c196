/** The output of the command that runs for a tool, line by line as it arrives. */
import { useEffect, useState } from 'react'
import type { TerminalEvent, TerminalOperation, TerminalStep } from '../../../main/integrations/tool-adapter'

type Step<Type extends TerminalStep['type']> = Omit<Extract<TerminalStep, { type: Type }>, 'type'>

export interface TerminalSession {
  op: TerminalOperation | null
  command: string | null
  lines: ({ id: number } & Step<'line'>)[]
  /** The page that the user has to open to go on, as for a sign-in. */
  prompt: Step<'prompt'> | null
  exit: Step<'exit'> | null
}

export const EMPTY: TerminalSession = { op: null, command: null, lines: [], prompt: null, exit: null }

export const MAX_LINES = 400
/** Installers write many lines at once. What arrives within this time is drawn together. */
const BURST_MS = 50

/** The session with one more event. `id` becomes the line's React key: it stays when older lines are dropped. */
export function sessionAfter(session: TerminalSession, event: TerminalEvent, id: number): TerminalSession {
  const { op } = event
  switch (event.type) {
    case 'command':
      return { ...EMPTY, op, command: event.command }
    case 'line': {
      const { stream, text } = event
      return { ...session, op, lines: [...session.lines, { id, stream, text }].slice(-MAX_LINES) }
    }
    case 'prompt':
      return { ...session, prompt: event }
    case 'exit':
      return { ...session, exit: event }
  }
}

export function useTerminal(toolId: string): TerminalSession {
  const [session, setSession] = useState(EMPTY)
  useEffect(() => {
    let count = 0
    let waitingEvents: [TerminalEvent, number][] = []
    let timer: ReturnType<typeof setTimeout> | undefined
    const showWaiting = () => {
      const events = waitingEvents
      waitingEvents = []
      timer = undefined
      setSession(last => events.reduce((current, [event, id]) => sessionAfter(current, event, id), last))
    }

    const stopListening = window.plovin!.integrations.onTerminalEvent(event => {
      if (event.toolId !== toolId) return
      waitingEvents.push([event, count++])
      timer ??= setTimeout(showWaiting, BURST_MS)
    })

    return () => {
      stopListening()
      clearTimeout(timer)
    }
  }, [toolId])
  return session
}
