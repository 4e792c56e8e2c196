// The debugging pipe to the browser: commands with their answers, and events, for the browser itself and for
// each page in a session of its own.

import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'
import { decode, encode, messageLength } from './cbor'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

export interface Session {
  send<C extends keyof Commands>(
    command: C,
    ...params: Commands[C]['paramsType']
  ): Promise<Commands[C]['returnType']>
  /** A command whose outcome doesn't matter, such as one to a page that may be gone. */
  tell<C extends keyof Commands>(command: C, ...params: Commands[C]['paramsType']): void
  on<E extends keyof Events>(event: E, run: (...params: Events[E]) => void): void
}

export interface Connection extends Session {
  session(id: string): Session
}

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
}

type Listener = (...params: never[]) => void

/** A command that the browser hasn't answered yet. */
interface OpenCommand {
  /** The id of the page's session; empty for the browser's own. */
  session: string
  resolve(result: never): void
  reject(error: Error): void
}

export function connect(input: Writable, output: Readable): Connection {
  /** By the session's id, and then by the event's name. */
  const listenersBySession = new Map<string, Map<string, Listener[]>>()
  const openCommands = new Map<number, OpenCommand>()
  let lastId = 0
  let isOpen = true

  function session(id: string): Session {
    const listeners = new Map<string, Listener[]>()
    listenersBySession.set(id, listeners)
    const send: Session['send'] = (method, ...[params]) =>
      new Promise((resolve, reject) => {
        if (!isOpen) return reject(new Error(`${method}: the browser is gone.`))
        openCommands.set(++lastId, {
          session: id,
          resolve,
          reject: error => reject(new Error(`${method}: ${error.message}`)),
        })
        input.write(encode({ id: lastId, sessionId: id || undefined, method, params }))
      })
    return {
      send,
      tell: (method, ...params) => void send(method, ...params).catch(() => {}),
      on: (event, run) => void listeners.set(event, [...(listeners.get(event) ?? []), run as Listener]),
    }
  }

  /** Rejects the open commands that `isLost` names: nobody will answer them. */
  function rejectCommands(isLost: (command: OpenCommand) => boolean, reason: string): void {
    for (const [id, command] of openCommands) {
      if (isLost(command)) {
        openCommands.delete(id)
        command.reject(new Error(reason))
      }
    }
  }

  function receive(message: Message): void {
    if (message.id === undefined) {
      const listeners = listenersBySession.get(message.sessionId ?? '')
      for (const run of listeners?.get(message.method ?? '') ?? []) run(message.params as never)
      return
    }
    const command = openCommands.get(message.id)
    openCommands.delete(message.id)
    if (message.error) command?.reject(new Error(message.error.message))
    else command?.resolve(message.result as never)
  }

  const browser = session('')
  browser.on('Target.detachedFromTarget', ({ sessionId }) => {
    listenersBySession.delete(sessionId)
    rejectCommands(command => command.session === sessionId, 'the page is gone.')
  })

  readMessages(output, receive)
  output.on('close', () => {
    isOpen = false
    rejectCommands(() => true, 'the browser is gone.')
  })
  for (const stream of [input, output]) stream.on('error', () => {})

  return { ...browser, session }
}

/** Messages arrive in parts of any length, and one part may hold several of them. */
function readMessages(output: Readable, receive: (message: Message) => void): void {
  let parts: Buffer[] = []
  /** How many bytes `parts` have. */
  let received = 0
  /** How many bytes the current message has; null while too little of it is there to know. */
  let expected: number | null = null

  output.on('data', (part: Buffer) => {
    parts.push(part)
    received += part.length
    while (received >= (expected ?? 1)) {
      // Joining costs a copy, so a large message is joined once, when all of it is there.
      const bytes: Buffer = parts.length === 1 ? parts[0]! : Buffer.concat(parts)
      parts = [bytes]
      expected ??= messageLength(bytes)
      if (expected === null || received < expected) return

      parts = received > expected ? [bytes.subarray(expected)] : []
      received -= expected
      const message = bytes.subarray(0, expected)
      expected = null
      receive(decode(message) as Message)
    }
  })
}
