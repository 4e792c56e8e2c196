// What the shell runs inside a window's page. Both functions travel as text, so they may use nothing from outside
// themselves.

import type { BridgePort, BridgeScript, Off } from '../types'

/** The names by which both sides find each other. The page never learns them. */
export interface PageNames {
  /** The function that carries a text to the main process. */
  post: string
  /** The event that carries a text to the page. */
  inbox: string
  /** Where the page fetches a text that is too long for an event. */
  letters: string
  /** The channel on which the page says that it lacks what a push builds on. */
  lacking: string
}

/** A message to the page: the answer to a request, or a push. */
export type ToPage = { id: number; value?: unknown } | { id: number; failure: string } | Push

/** `at` numbers what the page keeps, so that the next one on the channel need only tell what is new since. */
export type Push =
  | { channel: string; value?: unknown; at?: number }
  | { channel: string; news: News; at: number; since: number }

/** 0: all is as it was. One value: that takes its place. Of a list, `length` entries stay, from the one at `from` on. */
export type News =
  | 0
  | readonly [value: unknown]
  | { changed: (readonly [name: string | number, news: News])[]; from?: number; length?: number }

/** In place of a long message: where the page fetches it, and which request it answers. */
export interface Letter {
  letter: string
  id?: number
}

/** A message from the page. `absent` names the arguments that the caller left out between others. */
export type FromPage =
  | { id?: number; channel: string; args: unknown[]; absent?: number[] }
  | { broken: { name: string; message: string } }

/** What the shell learns of the page beside the bridge. */
export interface PageReport {
  focused?: boolean
  visible?: boolean
  resized?: true
  idle?: boolean
  locked?: boolean
  outside?: string
  languages?: readonly string[]
  notice?: [id: number, event: 'click' | 'close' | 'failed']
}

/** The page's side of the bridge, in the page's own script world, before its first script. */
export function connectPage(names: PageNames, platform: string, script: () => BridgeScript): void {
  const world = globalThis as unknown as Record<string, unknown>
  const post = world[names.post] as (text: string) => void
  delete world[names.post]
  if (window !== top) return
  // Whatever the page does to these later, the bridge keeps working.
  const { stringify, parse } = JSON
  const { fetch } = window
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<(value: unknown) => void>>()
  const kept = new Map<string, { at: number; value: unknown }>()
  let lastId = 0
  let arrival = Promise.resolve()

  function message(channel: string, given: unknown[], id?: number): string {
    const args = [...given]
    while (args.length && args.at(-1) === undefined) args.pop()
    const absent = args.flatMap((value, index) => (value === undefined ? [index] : []))
    return stringify({ id, channel, args, absent: absent.length ? absent : undefined })
  }

  const port: BridgePort = {
    invoke: (channel, ...args) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        post(message(channel, args, id))
        waiting.set(id, { resolve, reject })
      }),
    send: (channel, ...args) => post(message(channel, args)),
    on(channel, run): Off {
      const own = (value: unknown) => run(value)
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(own))
      return () => void listeners.get(channel)?.delete(own)
    },
  }

  function renewed(last: unknown, news: News): unknown {
    if (news === 0) return last
    if (!('changed' in news)) return news[0]
    const { changed, from = 0, length } = news
    if (length !== undefined) {
      const before = last as unknown[]
      const list = before.slice(from, from + length)
      for (const [at, each] of changed) list[Number(at)] = renewed(before[from + Number(at)], each)
      return list
    }
    const fields = new Map<string | number, unknown>(Object.entries(last as object))
    for (const [name, each] of changed) fields.set(name, renewed(fields.get(name), each))
    return Object.fromEntries(fields)
  }

  function hear(push: Push): void {
    const { channel, at } = push
    const last = kept.get(channel)
    // What came before got lost: all of it comes again.
    if ('news' in push && last?.at !== push.since) {
      port.send(names.lacking, channel)
      return
    }
    const value = 'news' in push ? renewed(last?.value, push.news) : push.value
    if (at) kept.set(channel, { at, value })
    for (const run of [...(listeners.get(channel) ?? [])]) {
      try {
        run(value)
      } catch (error) {
        reportError(error)
      }
    }
  }

  function receive(message: ToPage): void {
    if ('id' in message) {
      const call = waiting.get(message.id)
      waiting.delete(message.id)
      if ('failure' in message) call?.reject(new Error(message.failure))
      else call?.resolve(message.value)
    } else {
      hear(message)
    }
  }

  /** A `Response` would do the same in twice the time. */
  async function unpack(packed: ArrayBuffer): Promise<string> {
    const { writable, readable } = new DecompressionStream('deflate-raw')
    const writer = writable.getWriter()
    // What is wrong with the bytes shows at the other end.
    writer.write(packed).catch(() => {})
    writer.close().catch(() => {})
    const reader = readable.getReader()
    const decoder = new TextDecoder()
    let text = ''
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      text += decoder.decode(part.value, { stream: true })
    }
    return text
  }

  async function fetchLetter({ letter, id }: Letter): Promise<ToPage> {
    try {
      const packed = await (await fetch(names.letters + letter)).arrayBuffer()
      return parse(await unpack(packed))
    } catch (error) {
      if (id === undefined) throw error
      return { id, failure: `The answer got lost: ${error}` }
    }
  }

  addEventListener(names.inbox, event => {
    const message = parse((event as CustomEvent<string>).detail) as ToPage | Letter
    // One after the other, so that a long text isn't overtaken by what was sent after it.
    arrival = arrival
      .then(async () => receive('letter' in message ? await fetchLetter(message) : message))
      .catch(reportError)
  })

  function freeze(value: unknown): void {
    if (typeof value !== 'object' || value === null) return
    Object.freeze(value)
    Object.values(value).forEach(freeze)
  }

  try {
    const bridge = script()(port, platform)
    freeze(bridge)
    Object.defineProperty(world, 'plovin', { value: bridge, enumerable: true })
  } catch (error) {
    const { name, message } = error instanceof Error ? error : { name: 'Error', message: String(error) }
    post(stringify({ broken: { name, message } }))
  }
}

/** Watches the window from a script world of the shell's own, which the page can't reach. */
export function watchPage(names: PageNames): void {
  const world = globalThis as unknown as Record<string, unknown>
  if (window !== top) return
  const post = world[names.post] as (text: string) => void
  const report = (facts: PageReport) => post(JSON.stringify(facts))
  const look = () => report({ focused: document.hasFocus(), visible: document.visibilityState === 'visible' })

  for (const event of ['focus', 'blur']) addEventListener(event, look)
  document.addEventListener('visibilitychange', look)
  look()
  report({ languages: navigator.languages })

  let resized: ReturnType<typeof setTimeout>
  addEventListener('resize', () => {
    clearTimeout(resized)
    resized = setTimeout(() => report({ resized: true }), 200)
  })

  // The browser opens a window of its own for a middle click and for one with a key held, even for the screens' own
  // addresses. What the page dealt with itself is left alone.
  const click = (event: MouseEvent) => {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement && node.href)
    if (!link || event.defaultPrevented || event.button > 1) return
    const { href } = link as HTMLAnchorElement
    const own = href.split('#')[0] === location.href.split('#')[0]
    if (own && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey) return
    event.preventDefault()
    if (!own) report({ outside: href })
  }
  addEventListener('click', click)
  addEventListener('auxclick', click)

  const hold = (event: Event) => event.preventDefault()
  world.holdClose = (held: boolean) =>
    held ? addEventListener('beforeunload', hold) : removeEventListener('beforeunload', hold)

  world.notify = (id: number, title: string, options: NotificationOptions) => {
    const notice = new Notification(title, options)
    notice.onclick = () => report({ notice: [id, 'click'] })
    notice.onclose = () => report({ notice: [id, 'close'] })
    notice.onerror = () => report({ notice: [id, 'failed'] })
  }

  interface Idle extends EventTarget {
    userState: string
    screenState: string
    start(options: { threshold: number }): Promise<void>
  }
  const Detector = world.IdleDetector as (new () => Idle) | undefined
  if (!Detector) return
  const idle = new Detector()
  idle.addEventListener('change', () =>
    report({ idle: idle.userState === 'idle', locked: idle.screenState === 'locked' }),
  )
  // Where the system can't tell, nothing is reported.
  idle.start({ threshold: 300_000 }).catch(() => {})
}
