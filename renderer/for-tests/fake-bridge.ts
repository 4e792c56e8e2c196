/**
 * Stands in for the main process in screen tests: the real bridge, over answers that the test gives. Import it before
 * the screens, as some of them look at the bridge when they load. What the test doesn't answer fails, as a request does
 * that nobody handles.
 */
import type { Pushes, Requests } from '../../main/core/bridge/channels'
import bridge from '../../main/core/bridge/page'

type Answers = {
  [C in keyof Requests]?: (
    ...args: Parameters<Requests[C]>
  ) => ReturnType<Requests[C]> | Promise<Awaited<ReturnType<Requests[C]>>>
}

interface Call {
  channel: string
  args: unknown[]
}

let answers: Answers = {}
const listeners = new Map<string, Set<(value: unknown) => void>>()

/** What the screens have asked for and told, in order. */
export const calls: Call[] = []
export const callsOf = (channel: string) =>
  calls.filter(call => call.channel === channel).map(({ args }) => args)

/** Replaces the answers to these requests; the others stay. */
export const answer = (more: Answers) => {
  answers = { ...answers, ...more }
}

export function resetBridge(first: Answers = {}) {
  answers = first
  calls.length = 0
}

export function push<C extends keyof Pushes>(channel: C, ...value: Parameters<Pushes[C]>) {
  for (const run of [...(listeners.get(channel) ?? [])]) run(value[0])
}

window.plovin = bridge(
  {
    async invoke(channel, ...args) {
      calls.push({ channel, args })
      const reply = answers[channel as keyof Requests] as ((...args: unknown[]) => unknown) | undefined
      if (!reply) throw new Error(`Nobody answers ${channel}.`)
      return reply(...args)
    },
    send(channel, ...args) {
      calls.push({ channel, args })
    },
    on(channel, run) {
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(run))
      return () => listeners.get(channel)?.delete(run)
    },
  },
  'linux',
)
