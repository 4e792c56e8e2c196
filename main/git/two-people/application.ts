// Starts the program of one person's application, gives it orders and ends it.

import { type ChildProcess, fork } from 'node:child_process'
import { SPARED } from '../killed-for-tests'
import type { Order, Orders, Place } from './application.fixture'

/** What an order has come to. `killed`: the application has ended before it could answer. */
export type Answer<T> =
  | { value: T; error?: undefined; killed?: undefined }
  | { value?: undefined; error: string; killed?: undefined }
  | { value?: undefined; error?: undefined; killed: true }

/** All after the first parameter, which is the place. */
type More<F> = F extends (place: never, ...more: infer M) => unknown ? M : never

export class Application {
  private child: ChildProcess | null = null

  constructor(private readonly program: string) {}

  /** `env`: the time by which git commits, or the moment at which the application is killed. */
  order<N extends keyof Orders>(
    name: N,
    place: Omit<Place, 'stage'> & Partial<Place>,
    env: Record<string, string>,
    ...more: More<Orders[N]>
  ): Promise<Answer<Awaited<ReturnType<Orders[N]>>>> {
    this.child ??= fork(this.program, { execArgv: [], stdio: ['ignore', 'ignore', 'inherit', 'ipc'] })
    const { child } = this
    return new Promise(resolve => {
      const end = (answer: Answer<never>) => {
        child.removeAllListeners()
        resolve(answer)
      }
      child.once('message', end)
      child.once('exit', () => {
        this.child = null
        end({ killed: true })
      })
      child.send({ name, place, more, env: { ...SPARED, ...env } } as Order)
    })
  }

  end(): void {
    this.child?.kill('SIGKILL')
    this.child = null
  }
}
