// Stand-ins for the programs that the application runs. Each logs how it was called, gives the answers that a test has
// planned, and otherwise behaves like the real one.

import { existsSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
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

/** What an agent does in a turn, one thing after the other. Its tools really work in the working folder. */
export type TurnStep =
  | { say: string }
  | { write: string; content?: string; base64?: string }
  | { read: string }
  | { run: string }
  /** A command of somebody else's, of which the agent knows nothing. */
  | { others: string }
  /**
   * A tool of an MCP server in the turn's own configuration, by default of the first one. Claude Code alone has them. For so
   * long it tries again when the server can't reach its application: by default a minute.
   */
  | { call: string; server?: string; input?: Record<string, unknown>; patienceMs?: number }
  /** Any other tool, by Claude Code's name. */
  | { tool: { name: string; input?: Record<string, unknown>; output?: string; failed?: boolean } }
  /** Waits for a message that the user sends in the middle of the turn. Claude Code alone hears them. */
  | { hear: true }
  /** On the standard output between the events, and on the standard error. */
  | { print: string }
  | { complain: string }
  /** So many characters, in lines like the given one. */
  | { flood: number; line?: string }
  | { wait: number }
  /** A command in the background: its turn ends, and when the command has, it does the rest. Claude Code alone has that. */
  | { background: string; after?: TurnStep[] }
  /** A command that goes on when the agent has ended. */
  | { leave: string }
  | { ignoreSigterm: true }
  | { hang: true }
  /** The agent's turn ends, and the program doesn't. */
  | { stay: true }
  /** The agent reports that it couldn't go on, with the HTTP status that it got from the model. */
  | { fail: string; status?: number }
  /** Without any report. */
  | { exit: number }
  | { die: 'SIGKILL' | 'SIGSEGV' }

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
  /** `match`: in the prompt or the instructions of the turn; `program`: of this agent alone. */
  planTurn(match: RegExp, steps: TurnStep[], program?: 'claude' | 'codex' | 'gemini' | 'opencode'): void
  calls(): DoubleCall[]
  /** What the agents were told, in order. */
  turns(): DoubleCall[]
}

/** The folder takes the programs, their state, the plans and the log. */
export function programDoubles(folder: string, names: readonly string[] = []): ProgramDoubles {
  const home = join(folder, 'home')
  for (const part of ['bin', 'plans', 'turns', 'state', 'home', 'tmp']) {
    mkdirSync(join(folder, part), { recursive: true })
  }
  for (const name of names) addProgram(folder, name)
  // Wherever it is installed, what else lies there must not be found.
  if (!existsSync(join(folder, 'bin', 'node'))) symlinkSync(process.execPath, join(folder, 'bin', 'node'))
  let planned = 0
  const write = (part: string, plan: object) =>
    writeFileSync(join(folder, part, `${String(planned++).padStart(4, '0')}.json`), JSON.stringify(plan))
  const isTurn = ({ double, call }: DoubleCall) => call === `${double} turn`
  const logged = () => readCalls(join(folder, 'calls.jsonl'))
  return {
    env: {
      PATH: [join(folder, 'bin'), '/usr/bin', '/bin'].join(delimiter),
      HOME: home,
      // What one test leaves there is not another's.
      TMPDIR: join(folder, 'tmp'),
    },
    add: (name, place) => addProgram(folder, name, place),
    remove: name => rmSync(join(folder, 'bin', name), { force: true }),
    set(name, state) {
      // In one step: the program may be reading it.
      const file = join(folder, 'state', `${name}.json`)
      writeFileSync(`${file}.new`, JSON.stringify(state))
      renameSync(`${file}.new`, file)
    },
    plan(call, ...answers) {
      const match = typeof call === 'string' ? { begins: call } : { pattern: call.source, flags: call.flags }
      for (const answer of answers) write('plans', { ...match, answer })
    },
    planTurn: ({ source, flags }, steps, program) =>
      write('turns', { program, pattern: source, flags, steps }),
    calls: () => logged().filter(call => !isTurn(call)),
    turns: () => logged().filter(isTurn),
  }
}
