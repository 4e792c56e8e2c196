/** The output of the command that runs for a tool, as it comes. */
import { useEffect, useState } from 'react'
import type { TerminalEvent, TerminalOperation, TerminalStep } from '../../../main/integrations/tool-adapter'

type Step<Type extends TerminalStep['type']> = Omit<Extract<TerminalStep, { type: Type }>, 'type'>

export interface TerminalSession {
  op: TerminalOperation | null
  command: string | null
  lines: ({ id: number } & Step<'line'>)[]
  /** The page that the user has to open. */
  prompt: Step<'prompt'> | null
  exit: Step<'exit'> | null
}

export const EMPTY: TerminalSession = { op: null, command: null, lines: [], prompt: null, exit: null }

export const MAX_LINES = 400
/** Installers write in bursts: what comes within this time is shown at once. */
const CALM_MS = 50

/** `id` is the event's own, so that a line keeps its place when older ones go. */
export function follow(session: TerminalSession, event: TerminalEvent, id: number): TerminalSession {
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
    let arrived: [TerminalEvent, number][] = []
    let timer: ReturnType<typeof setTimeout> | undefined
    const show = () => {
      const events = arrived
      arrived = []
      timer = undefined
      setSession(last => events.reduce((now, [event, id]) => follow(now, event, id), last))
    }
    const stop = window.plovin!.integrations.onTerminalEvent(event => {
      if (event.toolId !== toolId) return
      arrived.push([event, count++])
      timer ??= setTimeout(show, CALM_MS)
    })
    return () => {
      stop()
      clearTimeout(timer)
    }
  }, [toolId])
  return session
}
