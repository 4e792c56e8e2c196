// What may happen to an application at work, drawn by chance: always the same from one seed.

import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { type Application, processesOf } from './application'
import type { breakableLine } from './breakable-line'

/** The more often one stands here, the more likely it is drawn. */
const KINDS = ['application', 'application', 'everything', 'browser', 'agent', 'services', 'answers'] as const

export interface Accident {
  kind: (typeof KINDS)[number]
  /** It happens after this one of the person's clicks, which are counted from 1, */
  click: number
  /** and so long after it. */
  afterMs: number
}

/** An accident happens at most so long after its click. */
const LONGEST_MS = 5000
/** How long the services, or their answers, are away. */
const AWAY_MS = 8000

/** Spreads the accidents evenly over so many clicks. */
export function drawAccidents(seed: number, count: number, clicks: number): Accident[] {
  const random = randomNumbers(seed)
  return Array.from({ length: count }, (_, index) => ({
    click: 1 + Math.floor(((index + random()) * clicks) / count),
    afterMs: Math.round(random() ** 2 * LONGEST_MS),
    kind: KINDS[Math.floor(random() * KINDS.length)]!,
  }))
}

/** Like `Math.random`, but one seed always gives the same numbers. */
function randomNumbers(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

/** What an accident happens to. */
export interface Scene {
  application: Application
  page: Page
  /** The application's way to the services. */
  line: Awaited<ReturnType<typeof breakableLine>>
}

export const ACCIDENTS = {
  application: ({ application }: Pick<Scene, 'application'>) => application.kill(),
  async everything({ application }: Pick<Scene, 'application'>) {
    await application.kill()
    killAll(application, /./)
  },
  async browser({ application, page }: Scene) {
    const disconnected = new Promise(resolve => page.context().browser()?.on('disconnected', resolve))
    // The browser's own process: those that it starts have a type.
    killAll(application, /--remote-debugging-pipe(?!.*--type=)/)
    await disconnected
  },
  agent: ({ application }: Scene) => killAll(application, /program\.mjs claude /),
  services: ({ line }: Scene) => breakForAWhile(line, line.cut),
  answers: ({ line }: Scene) => breakForAWhile(line, line.loseAnswers),
} satisfies Record<Accident['kind'], (scene: Scene) => unknown>

export const strike = async ({ kind }: Accident, scene: Scene): Promise<void> => {
  await ACCIDENTS[kind](scene)
}

async function breakForAWhile(line: Scene['line'], breakIt: () => void): Promise<void> {
  breakIt()
  await sleep(AWAY_MS)
  line.mend()
}

/** Kills those of the application's processes whose line, as `4711 node …`, matches. */
function killAll({ folder }: Application, pattern: RegExp): void {
  for (const line of processesOf(folder).filter(line => pattern.test(line))) {
    try {
      // What begins with the process id is read as that number.
      process.kill(Number.parseInt(line, 10), 'SIGKILL')
    } catch {} // It has just ended by itself.
  }
}
