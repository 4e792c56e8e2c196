// What all four agents do in a turn. No model is asked: a test has planned the steps, or they are those that usually
// follow on such a prompt (`usual-turns.mjs`). The tools really work in the working folder, as the agents' own do. What
// differs between the agents is in a file for each: its command line, the events that it prints, and what it doesn't
// let its model do.

import { execFileSync, spawn } from 'node:child_process'
import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  unlinkSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { mcpServers } from './mcp.mjs'
import { usualTurn } from './usual-turns.mjs'

/** Longer than any test waits. */
const FOREVER_MS = 30 * 60_000

/**
 * Answers the program's exit code.
 *
 * `agent` is what one of the four does in its own way. It prints events:
 * - `reportText(text)`, `reportTool({ name, input, output, failed })` with Claude Code's names of the tools, and
 *   `reportEnd({ error, status })`, which answers the exit code; `error` is null when all went well;
 * - `beginTool({ name, input })` before a tool works that `reportTool` reports then, `reportBackground(commands)` and
 *   `awaitMessage()`, which only Claude Code has.
 *
 * And it may refuse: `refusalToWrite(file)` and `refusalToRun(command)` answer the reason, or nothing when it is
 * allowed. With `canWriteByShell`, the model knows that a file which it may not write can be written by a command.
 */
export async function runTurn({ name, folder, prompt, system = '', sessionId, settings, mcpConfig }, agent) {
  const entry = { double: name, call: `${name} turn`, prompt, system, sessionId, settings }
  appendFileSync(join(folder, 'calls.jsonl'), `${JSON.stringify(entry)}\n`)

  const steps = takePlannedSteps(folder, name, `${system}\n${prompt}`) ?? usualTurn(prompt, system)
  const servers = mcpServers(mcpConfig)
  try {
    for (const step of steps) {
      const exitCode = await takeStep(step, agent, servers)
      if (exitCode !== undefined) return exitCode
    }
    return agent.reportEnd({ error: null })
  } finally {
    await servers.close()
  }
}

/** The first field of a step says what it is. Answers the exit code when the turn ends with it. */
function takeStep(step, agent, servers) {
  const [kind] = Object.keys(step)
  return STEPS[kind](step, agent, servers)
}

/** By their first fields; `TurnStep` in `programs.ts` says what each is for. */
const STEPS = {
  say: ({ say: text }, agent) => agent.reportText(text),

  write({ write: path, content = '', base64 }, agent) {
    const file = resolve(path)
    const refusal = agent.refusalToWrite?.(file)
    if (refusal) {
      agent.reportTool({ name: 'Write', input: { file_path: file, content }, output: refusal, failed: true })
    }
    if (refusal && !agent.canWriteByShell) return

    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, base64 ? Buffer.from(base64, 'base64') : content)
    if (refusal) agent.reportTool({ name: 'Bash', input: { command: `cat > '${file}'` }, output: '' })
    else agent.reportTool({ name: 'Write', input: { file_path: file, content }, output: 'Written.' })
  },

  read({ read: path }, agent) {
    const file = resolve(path)
    agent.reportTool({ name: 'Read', input: { file_path: file }, output: readFileSync(file, 'utf8') })
  },

  run({ run: command }, agent) {
    const report = (output, { failed = false } = {}) =>
      agent.reportTool({ name: 'Bash', input: { command }, output, failed })
    const refusal = agent.refusalToRun?.(command)
    if (refusal) return report(refusal, { failed: true })
    agent.beginTool?.({ name: 'Bash', input: { command } })
    try {
      report(execFileSync('/bin/sh', ['-c', command], { encoding: 'utf8', stdio: 'pipe' }))
    } catch (error) {
      report(`${error.stdout}${error.stderr}`, { failed: true })
    }
  },

  othersRun({ othersRun: command }) {
    // What marks the commits of agents isn't in the environment of others.
    const { GIT_COMMITTER_NAME: _name, GIT_COMMITTER_EMAIL: _email, ...env } = process.env
    execFileSync('/bin/sh', ['-c', command], { env })
  },

  async call({ call: tool, server, input = {}, patienceMs }, agent, servers) {
    const name = server ?? servers.firstName
    // Pen.dev wants to hear which document is meant.
    const wholeInput = tool === 'execute' ? { filePath: resolve('.vask/design/design.pen'), ...input } : input
    const result = await servers.call(name, tool, wholeInput, patienceMs)
    agent.reportTool({ name: `mcp__${name}__${tool}`, input: wholeInput, ...result })
  },

  tool: ({ tool }, agent) => agent.reportTool({ input: {}, output: '', ...tool }),

  awaitMessage: async (_, agent) => void (await agent.awaitMessage()),

  print: ({ print: text }) => writeAll(STDOUT, text),
  printError: ({ printError: text }) => writeAll(STDERR, text),

  flood({ flood: length, line = 'x'.repeat(99) }) {
    const piece = `${line}\n`.repeat(1000)
    for (let written = 0; written < length; written += piece.length) writeAll(STDOUT, piece)
  },

  wait: ({ wait: ms }) => wait(ms),

  async background({ background: command, after = [] }, agent, servers) {
    const child = spawn('/bin/sh', ['-c', command], { stdio: 'ignore' })
    const commandEnded = new Promise(resolve => child.once('exit', resolve))
    agent.reportBackground([command])
    agent.reportEnd({ error: null })

    await commandEnded
    agent.reportBackground([])
    for (const step of after) await takeStep(step, agent, servers)
  },

  /** The command gets a session of its own, so it isn't ended with the agent, and it holds the agent's output open. */
  leaveRunning: ({ leaveRunning: command }) =>
    void spawn('/bin/sh', ['-c', command], {
      detached: true,
      stdio: ['ignore', 'inherit', 'inherit'],
    }).unref(),

  ignoreSigterm: () => void process.on('SIGTERM', () => {}),

  hang: () => wait(FOREVER_MS),

  async stayAfterEnd(_, agent) {
    agent.reportEnd({ error: null })
    await wait(FOREVER_MS)
  },

  fail: ({ fail: error, status }, agent) => agent.reportEnd({ error, status }),

  exit: ({ exit: code }) => code,

  async die({ die: signal }) {
    process.kill(process.pid, signal)
    // The signal takes a moment to arrive.
    await wait(60_000)
  },
}

const STDOUT = 1
const STDERR = 2

/** Waits while the reader is slow: a full pipe takes only a part, or refuses with EAGAIN. */
function writeAll(stream, text) {
  const bytes = Buffer.from(text)
  let written = 0
  while (written < bytes.length) {
    try {
      written += writeSync(stream, bytes, written)
    } catch (error) {
      if (error.code !== 'EAGAIN') throw error
    }
  }
}

export const printEvent = event => writeAll(STDOUT, `${JSON.stringify(event)}\n`)

/**
 * The oldest plan whose pattern is in the turn's texts; it is used up then. Undefined: no test has planned this turn.
 */
function takePlannedSteps(folder, name, texts) {
  const plans = join(folder, 'turns')
  for (const file of readdirSync(plans).sort()) {
    const path = join(plans, file)
    try {
      const { program, pattern, flags, steps } = JSON.parse(readFileSync(path, 'utf8'))
      if ((program && program !== name) || !new RegExp(pattern, flags).test(texts)) continue
      unlinkSync(path)
      return steps
    } catch {
      // Another agent has just taken it.
    }
  }
}
