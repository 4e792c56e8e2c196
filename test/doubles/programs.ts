// Stand-ins for the programs that the application runs. Each logs how it was called, gives the answers that a test has
// planned, and otherwise behaves like the real one.

import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { addProgram } from './launcher.mjs'
import { type DoubleCall, readCalls } from './log'

/** What a program does in place of its usual answer. `hang` goes on until somebody ends it. */
export interface PlannedRun {
  stdout?: string
  stderr?: string
  code?: number
  signal?: 'SIGTERM' | 'SIGKILL' | 'SIGSEGV'
  hang?: boolean
  delayMs?: number
}

export interface ProgramDoubles {
  /** With the programs first on the PATH, then what the system itself needs. */
  env: Record<string, string>
  /** `place` as a package's installer has it: "lib/node_modules/@openai/codex/bin/codex". */
  add(name: string, place?: string): void
  remove(name: string): void
  /** What a program knows of itself, such as its version and its account. */
  set(name: string, state: Record<string, unknown>): void
  /** `call` is the beginning of a call as the log shows it, "claude auth status", or a pattern. */
  plan(call: string | RegExp, ...answers: PlannedRun[]): void
  calls(): DoubleCall[]
}

/** The folder takes the programs, their state, the plans and the log. */
export function programDoubles(folder: string, names: readonly string[] = []): ProgramDoubles {
  const home = join(folder, 'home')
  for (const part of ['bin', 'plans', 'state', 'home']) mkdirSync(join(folder, part), { recursive: true })
  for (const name of names) addProgram(folder, name)
  let planned = 0
  return {
    env: {
      PATH: [join(folder, 'bin'), '/usr/bin', '/bin'].join(delimiter),
      HOME: home,
    },
    add: (name, place) => addProgram(folder, name, place),
    remove: name => rmSync(join(folder, 'bin', name), { force: true }),
    set: (name, state) => writeFileSync(join(folder, 'state', `${name}.json`), JSON.stringify(state)),
    plan(call, ...answers) {
      const match = typeof call === 'string' ? { begins: call } : { pattern: call.source, flags: call.flags }
      for (const answer of answers) {
        const file = join(folder, 'plans', `${String(planned++).padStart(4, '0')}.json`)
        writeFileSync(file, JSON.stringify({ ...match, answer }))
      }
    },
    calls: () => readCalls(join(folder, 'calls.jsonl')),
  }
}
