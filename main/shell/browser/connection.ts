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

interface Waiting {
  session: string
  resolve(result: never): void
  reject(error: Error): void
}

export function connect(input: Writable, output: Readable): Connection {
  const listeners = new Map<string, Map<string, Listener[]>>()
  const waiting = new Map<number, Waiting>()
  let lastId = 0
  let open = true

  function session(id: string): Session {
    const own = new Map<string, Listener[]>()
    listeners.set(id, own)
    const send: Session['send'] = (method, ...[params]) =>
      new Promise((resolve, reject) => {
        if (!open) return reject(new Error(`${method}: the browser is gone.`))
        waiting.set(++lastId, {
          session: id,
          resolve,
          reject: error => reject(new Error(`${method}: ${error.message}`)),
        })
        input.write(encode({ id: lastId, sessionId: id || undefined, method, params }))
      })
    return {
      send,
      tell: (method, ...params) => void send(method, ...params).catch(() => {}),
      on: (event, run) => void own.set(event, [...(own.get(event) ?? []), run as Listener]),
    }
  }

  function fail(failing: (call: Waiting) => boolean, reason: string): void {
    for (const [id, call] of waiting) {
      if (failing(call)) {
        waiting.delete(id)
        call.reject(new Error(reason))
      }
    }
  }

  function receive(message: Message): void {
    if (message.id !== undefined) {
      const call = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.error) call?.reject(new Error(message.error.message))
      else call?.resolve(message.result as never)
    } else {
      const own = listeners.get(message.sessionId ?? '')
      for (const run of own?.get(message.method ?? '') ?? []) run(message.params as never)
    }
  }

  const browser = session('')
  // Nobody answers what was asked of a page that has closed meanwhile.
  browser.on('Target.detachedFromTarget', ({ sessionId }) => {
    listeners.delete(sessionId)
    fail(call => call.session === sessionId, 'the page is gone.')
  })

  let parts: Buffer[] = []
  let received = 0
  let expected: number | null = null
  output.on('data', (part: Buffer) => {
    parts.push(part)
    received += part.length
    while (received >= (expected ?? 1)) {
      // Joining costs a copy, so a large message is joined once, when all of it is there.
      const all: Buffer = parts.length === 1 ? parts[0]! : Buffer.concat(parts)
      parts = [all]
      expected ??= messageLength(all)
      if (expected === null || received < expected) return
      parts = received > expected ? [all.subarray(expected)] : []
      received -= expected
      const message = all.subarray(0, expected)
      expected = null
      receive(decode(message) as Message)
    }
  })
  output.on('close', () => {
    open = false
    fail(() => true, 'the browser is gone.')
  })
  for (const stream of [input, output]) stream.on('error', () => {})

  return { ...browser, session }
}
