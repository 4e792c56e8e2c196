// Stand-ins for the programs that the application runs, such as coding agents and scanners. Each logs how it was
// called, gives the answers that a test has planned, and otherwise behaves like the real one, as far as its own file
// says.
//
//   const programs = programDoubles(folder, ['claude', 'npm'])
//   programs.plan('claude --version', { stderr: 'Segmentation fault', code: 139 })
//   programs.planTurn(/Write the list/, [{ write: 'list.md', content: '…' }, { say: 'It is written.' }])
//   the application runs with `programs.env` in its environment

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
  /** A command that somebody else runs on this computer meanwhile: the agent doesn't report it. */
  | { othersRun: string }
  /**
   * A tool of an MCP server in the turn's own configuration, by default of the first one. Claude Code alone has them.
   * While the server can't reach its application, the agent tries again, for `patienceMs`: by default a minute.
   */
  | { call: string; server?: string; input?: Record<string, unknown>; patienceMs?: number }
  /** The agent reports that it has used any other tool, by Claude Code's name, but does nothing. */
  | { tool: { name: string; input?: Record<string, unknown>; output?: string; failed?: boolean } }
  /** Waits for a message that the user sends in the middle of the turn. Claude Code alone hears them. */
  | { awaitMessage: true }
  /** Text that is no event, on the standard output between the events. */
  | { print: string }
  /** Text on the standard error. */
  | { printError: string }
  /** So many characters on the standard output that are no events, in lines like the given one. */
  | { flood: number; line?: string }
  /** In milliseconds. */
  | { wait: number }
  /**
   * A command in the background: its turn ends, and when the command has, it does the rest. Claude Code alone has that.
   */
  | { background: string; after?: TurnStep[] }
  /** A command that goes on when the agent has ended, such as a server. */
  | { leaveRunning: string }
  | { ignoreSigterm: true }
  /** Nothing more happens, until somebody ends the program. */
  | { hang: true }
  /** The agent reports the end of its turn, but the program doesn't end. */
  | { stayAfterEnd: true }
  /** The agent reports that it couldn't go on, with the HTTP status that it got from the model. */
  | { fail: string; status?: number }
  /** The program ends with this code, without any report. */
  | { exit: number }
  | { die: 'SIGKILL' | 'SIGSEGV' }

export interface ProgramDoubles {
  /** Its PATH has the programs first, then what the system itself needs. */
  env: Record<string, string>
  /** `place` as a package's installer has it: "lib/node_modules/@openai/codex/bin/codex". */
  add(name: string, place?: string): void
  remove(name: string): void
  /** What a program knows of itself, such as its version and its account: its file lists it as "State". */
  set(name: string, state: Record<string, unknown>): void
  /** `call` is the beginning of a call as the log shows it, "claude auth status", or a pattern. */
  plan(call: string | RegExp, ...answers: PlannedRun[]): void
  /**
   * What an agent does in the next turn whose prompt or instructions match. Without `program` any agent takes it. Turns
   * without a plan are in `agents/usual-turns.mjs`.
   */
  planTurn(match: RegExp, steps: TurnStep[], program?: 'claude' | 'codex' | 'gemini' | 'opencode'): void
  /** How the programs were called, in order. */
  calls(): DoubleCall[]
  /** What the agents were told, in order: `prompt` and `system` of each turn. */
  turns(): DoubleCall[]
}

/** The folder takes the programs, their state, the plans and the log. */
export function programDoubles(folder: string, names: readonly string[] = []): ProgramDoubles {
  for (const part of ['bin', 'plans', 'turns', 'state', 'home', 'tmp']) {
    mkdirSync(join(folder, part), { recursive: true })
  }
  for (const name of names) addProgram(folder, name)
  // A link to Node.js alone: the other programs in its folder must not be found.
  if (!existsSync(join(folder, 'bin', 'node'))) symlinkSync(process.execPath, join(folder, 'bin', 'node'))

  // Plans are taken in the order of their files' names.
  let planCount = 0
  const writePlan = (part: 'plans' | 'turns', plan: object) => {
    const file = `${String(planCount++).padStart(4, '0')}.json`
    writeFileSync(join(folder, part, file), JSON.stringify(plan))
  }

  // An agent writes two lines into the log: how the program was called, and what it was told in the turn.
  const isTurn = ({ double, call }: DoubleCall) => call === `${double} turn`
  const logged = () => readCalls(join(folder, 'calls.jsonl'))

  return {
    env: {
      PATH: [join(folder, 'bin'), '/usr/bin', '/bin'].join(delimiter),
      HOME: join(folder, 'home'),
      // Each test has its own, so that none finds what another has left.
      TMPDIR: join(folder, 'tmp'),
    },
    add: (name, place) => addProgram(folder, name, { place }),
    remove: name => rmSync(join(folder, 'bin', name), { force: true }),
    set(name, state) {
      // Renamed once it is whole: the program may be reading it.
      const file = join(folder, 'state', `${name}.json`)
      writeFileSync(`${file}.new`, JSON.stringify(state))
      renameSync(`${file}.new`, file)
    },
    plan(call, ...answers) {
      const match = typeof call === 'string' ? { begins: call } : { pattern: call.source, flags: call.flags }
      for (const answer of answers) writePlan('plans', { ...match, answer })
    },
    planTurn: ({ source, flags }, steps, program) =>
      writePlan('turns', { program, pattern: source, flags, steps }),
    calls: () => logged().filter(call => !isTurn(call)),
    turns: () => logged().filter(isTurn),
  }
}
