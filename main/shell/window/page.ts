// What the shell runs inside a window's page, and the messages that go to it and come from it. Both functions travel as
// text, so they may use nothing from outside themselves.

import type { BridgePort, BridgeScript, Off } from '../types'

/** The names by which both sides find each other. They are new for each window, and the page's own scripts never learn them. */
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

/**
 * A value for the listeners of a channel. The page keeps one that has a number (`at`), so that the next message need only
 * tell what is new since that number.
 */
export type Push =
  | { channel: string; value?: unknown; at?: number }
  | { channel: string; news: News; at: number; since: number }

/**
 * How a value becomes its successor. 0: it stays as it is. A list of one: that value takes its place. Otherwise only the
 * fields in `changed` do; of a list, `length` entries remain, beginning with the one at `from`, and then `changed` counts.
 */
export type News =
  | 0
  | readonly [value: unknown]
  | { changed: (readonly [name: string | number, news: News])[]; from?: number; length?: number }

/** Sent in place of a long message: the key under which the page fetches it, and which request it answers. */
export interface Letter {
  letter: string
  id?: number
}

/** A message from the page. `absent` names the arguments that the caller left out between others. */
export type FromPage =
  | { id?: number; channel: string; args: unknown[]; absent?: number[] }
  | { broken: { name: string; message: string } }

/** What the shell learns of the page beside the bridge. Each report has only some of the fields. */
export interface PageReport {
  focused?: boolean
  visible?: boolean
  resized?: true
  /** Nobody has touched the computer for five minutes. */
  idle?: boolean
  /** The computer's screen is locked. */
  locked?: boolean
  /** The address of a link that was clicked, and that leads out of the application. */
  outside?: string
  languages?: readonly string[]
  /** What has happened to a notice that the page shows for the application. */
  notice?: [id: number, event: 'click' | 'close' | 'failed']
}

/** Functions that `connectPage` needs, and that travel beside it. */
interface PageTools {
  applyNews(last: unknown, news: News): unknown
  unpack(packed: ArrayBuffer): Promise<string>
}

/** The page's side of the bridge. It runs in the page's own script world, before the page's first script. */
export function connectPage(
  names: PageNames,
  platform: string,
  script: () => BridgeScript,
  { applyNews, unpack }: PageTools,
): void {
  const world = globalThis as unknown as Record<string, unknown>
  const post = world[names.post] as (text: string) => void
  delete world[names.post]
  if (window !== top) return

  // Whatever the page does to these later, the bridge keeps working.
  const { stringify, parse } = JSON
  const { fetch } = window
  const openRequests = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<(value: unknown) => void>>()
  const lastPushes = new Map<string, { at: number; value: unknown }>()
  let lastId = 0
  let lastArrival = Promise.resolve()

  function messageFor(channel: string, values: unknown[], id?: number): string {
    const args = [...values]
    while (args.length && args.at(-1) === undefined) args.pop()
    const absent = args.flatMap((value, index) => (value === undefined ? [index] : []))
    return stringify({ id, channel, args, absent: absent.length ? absent : undefined })
  }

  const port: BridgePort = {
    invoke: (channel, ...args) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        post(messageFor(channel, args, id))
        openRequests.set(id, { resolve, reject })
      }),
    send: (channel, ...args) => post(messageFor(channel, args)),
    on(channel, run): Off {
      // Wrapped, so that a function that subscribes twice is called twice.
      const listener = (value: unknown) => run(value)
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener))
      return () => void listeners.get(channel)?.delete(listener)
    },
  }

  function receivePush(push: Push): void {
    const { channel, at } = push
    const last = lastPushes.get(channel)
    // The push that this one builds on got lost, so the page asks for the whole value.
    if ('news' in push && last?.at !== push.since) {
      port.send(names.lacking, channel)
      return
    }

    const value = 'news' in push ? applyNews(last?.value, push.news) : push.value
    if (at) lastPushes.set(channel, { at, value })
    for (const run of [...(listeners.get(channel) ?? [])]) {
      try {
        run(value)
      } catch (error) {
        reportError(error)
      }
    }
  }

  function receive(message: ToPage): void {
    if (!('id' in message)) {
      receivePush(message)
      return
    }
    const request = openRequests.get(message.id)
    openRequests.delete(message.id)
    if ('failure' in message) request?.reject(new Error(message.failure))
    else request?.resolve(message.value)
  }

  async function fetchLetter({ letter, id }: Letter): Promise<ToPage> {
    try {
      const response = await fetch(names.letters + letter)
      return parse(await unpack(await response.arrayBuffer()))
    } catch (error) {
      if (id === undefined) throw error
      return { id, failure: `The answer got lost: ${error}` }
    }
  }

  addEventListener(names.inbox, event => {
    const message = parse((event as CustomEvent<string>).detail) as ToPage | Letter
    // One after the other, so that a long text isn't overtaken by what was sent after it.
    lastArrival = lastArrival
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

  const reportFocus = () =>
    report({ focused: document.hasFocus(), visible: document.visibilityState === 'visible' })
  for (const event of ['focus', 'blur']) addEventListener(event, reportFocus)
  document.addEventListener('visibilitychange', reportFocus)
  reportFocus()
  report({ languages: navigator.languages })

  let resizeTimer: ReturnType<typeof setTimeout>
  addEventListener('resize', () => {
    clearTimeout(resizeTimer)
    resizeTimer = setTimeout(() => report({ resized: true }), 200)
  })

  // The browser opens a window of its own for a middle click and for one with a key held, even for the screens' own
  // addresses. What the page dealt with itself is left alone.
  const followLink = (event: MouseEvent) => {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement && node.href)
    if (!link || event.defaultPrevented || event.button > 1) return
    const { href } = link as HTMLAnchorElement
    const isOwnAddress = href.split('#')[0] === location.href.split('#')[0]
    const isPlainClick = event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey
    if (isOwnAddress && isPlainClick) return
    event.preventDefault()
    if (!isOwnAddress) report({ outside: href })
  }
  addEventListener('click', followLink)
  addEventListener('auxclick', followLink)

  // While the window is held, the browser asks before it closes the page.
  const objectToLeaving = (event: Event) => event.preventDefault()
  world.holdClose = (isHeld: boolean) =>
    isHeld
      ? addEventListener('beforeunload', objectToLeaving)
      : removeEventListener('beforeunload', objectToLeaving)

  world.notify = (id: number, title: string, options: NotificationOptions) => {
    const notice = new Notification(title, options)
    notice.onclick = () => report({ notice: [id, 'click'] })
    notice.onclose = () => report({ notice: [id, 'close'] })
    notice.onerror = () => report({ notice: [id, 'failed'] })
  }

  // The published types don't know this function of the browser yet.
  interface IdleDetector extends EventTarget {
    userState: string
    screenState: string
    start(options: { threshold: number }): Promise<void>
  }
  const Detector = world.IdleDetector as (new () => IdleDetector) | undefined
  if (!Detector) return
  const detector = new Detector()
  detector.addEventListener('change', () =>
    report({ idle: detector.userState === 'idle', locked: detector.screenState === 'locked' }),
  )
  // Where the system can't tell, nothing is reported.
  detector.start({ threshold: 300_000 }).catch(() => {})
}
