// What may happen to an application at work, drawn by chance: always the same from one seed.

import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { type Application, processesOf } from './application'
import type { breakableLine } from './breakable-line'

const KINDS = ['application', 'application', 'everything', 'browser', 'agent', 'services', 'answers'] as const

export interface Accident {
  kind: (typeof KINDS)[number]
  /** So long after which of the person's clicks. */
  click: number
  afterMs: number
}

const LONGEST_MS = 5000
const AWAY_MS = 8000

/** Spread over so many clicks. */
export function drawAccidents(seed: number, count: number, clicks: number): Accident[] {
  const random = numbers(seed)
  return Array.from({ length: count }, (_, at) => ({
    click: 1 + Math.floor(((at + random()) * clicks) / count),
    afterMs: Math.round(random() ** 2 * LONGEST_MS),
    kind: KINDS[Math.floor(random() * KINDS.length)]!,
  }))
}

function numbers(seed: number): () => number {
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
    const gone = new Promise(resolve => page.context().browser()?.on('disconnected', resolve))
    killAll(application, /--remote-debugging-pipe(?!.*--type=)/)
    await gone
  },
  agent: ({ application }: Scene) => killAll(application, /program\.mjs claude /),
  services: ({ line }: Scene) => isAway(line, line.cut),
  answers: ({ line }: Scene) => isAway(line, line.loseAnswers),
} satisfies Record<Accident['kind'], (scene: Scene) => unknown>

export const strike = async ({ kind }: Accident, scene: Scene): Promise<void> => {
  await ACCIDENTS[kind](scene)
}

async function isAway(line: Scene['line'], breakIt: () => void): Promise<void> {
  breakIt()
  await sleep(AWAY_MS)
  line.mend()
}

function killAll({ folder }: Application, which: RegExp): void {
  for (const running of processesOf(folder).filter(command => which.test(command))) {
    try {
      process.kill(Number.parseInt(running, 10), 'SIGKILL')
    } catch {} // It has just ended by itself.
  }
}
