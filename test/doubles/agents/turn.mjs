// What all four agents do in a turn: they recognise it by its texts, work in the working folder, and say how it went. Each
// agent's own part knows its command line and how its events are written.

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
 * `face` writes the events: `text(text)`, `tool({ name, input, output, failed })` with Claude Code's names, and
 * `end({ error })`, which gives the exit code. `refusesToWrite(file)` and `refusesToRun(command)` say why the program doesn't
 * let its agent do it, and `writesByShell` that the agent knows another way to write.
 */
export async function runTurn({ name, folder, prompt, system = '', sessionId, settings, mcpConfig }, face) {
  const entry = { double: name, call: `${name} turn`, prompt, system, sessionId, settings }
  appendFileSync(join(folder, 'calls.jsonl'), `${JSON.stringify(entry)}\n`)
  const steps = takePlanned(folder, name, `${system}\n${prompt}`) ?? usualTurn(prompt, system)
  const servers = mcpServers(mcpConfig)
  try {
    for (const step of steps) {
      const [kind] = Object.keys(step)
      const end = await STEPS[kind](step[kind], face, step, servers)
      if (end !== undefined) return end
    }
    return face.end({ error: null })
  } finally {
    await servers.close()
  }
}

const STEPS = {
  say: (text, face) => face.text(text),
  write(path, face, { content = '', base64 }) {
    const file = resolve(path)
    const refused = face.refusesToWrite?.(file)
    if (refused) {
      face.tool({ name: 'Write', input: { file_path: file, content }, output: refused, failed: true })
    }
    if (refused && !face.writesByShell) return
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, base64 ? Buffer.from(base64, 'base64') : content)
    if (refused) face.tool({ name: 'Bash', input: { command: `cat > '${file}'` }, output: '' })
    else face.tool({ name: 'Write', input: { file_path: file, content }, output: 'Written.' })
  },
  read(path, face) {
    const file = resolve(path)
    face.tool({ name: 'Read', input: { file_path: file }, output: readFileSync(file, 'utf8') })
  },
  run(command, face) {
    const refused = face.refusesToRun?.(command)
    if (refused) return face.tool({ name: 'Bash', input: { command }, output: refused, failed: true })
    try {
      const output = execFileSync('/bin/sh', ['-c', command], { encoding: 'utf8', stdio: 'pipe' })
      face.tool({ name: 'Bash', input: { command }, output })
    } catch (error) {
      face.tool({ name: 'Bash', input: { command }, output: `${error.stdout}${error.stderr}`, failed: true })
    }
  },
  others: command => void execFileSync('/bin/sh', ['-c', command]),
  /** A tool of the turn's own MCP server; Pen.dev's wants to hear which document is meant. */
  async call(tool, face, { server, input = {}, patienceMs }, servers) {
    const name = server ?? servers.first
    const given = tool === 'execute' ? { filePath: resolve('.vask/design/design.pen'), ...input } : input
    const result = await servers.call(name, tool, given, patienceMs)
    face.tool({ name: `mcp__${name}__${tool}`, input: given, ...result })
  },
  /** One that is only shown. */
  tool: (tool, face) => face.tool({ input: {}, output: '', ...tool }),
  /** Waits for a message that the user sends in the middle of the turn. */
  hear: async (_, face) => void (await face.hear()),
  /** As it stands, between the events. */
  print: text => void writeAll(1, text),
  complain: text => void writeAll(2, text),
  /** So many characters that are no events. */
  flood(length, _, { line = 'x'.repeat(99) }) {
    const piece = `${line}\n`.repeat(1000)
    for (let written = 0; written < length; written += piece.length) writeAll(1, piece)
  },
  wait: ms => wait(ms),
  async background(command, face, { after = [] }, servers) {
    const child = spawn('/bin/sh', ['-c', command], { stdio: 'ignore' })
    const gone = new Promise(resolve => child.once('exit', resolve))
    face.background([command])
    face.end({ error: null })
    await gone
    face.background([])
    for (const step of after) await STEPS[Object.keys(step)[0]](Object.values(step)[0], face, step, servers)
  },
  /** A program that goes on by itself: in a session of its own, and with the agent's output in its hands. */
  leave: command =>
    void spawn('/bin/sh', ['-c', command], {
      detached: true,
      stdio: ['ignore', 'inherit', 'inherit'],
    }).unref(),
  ignoreSigterm: () => void process.on('SIGTERM', () => {}),
  hang: () => wait(FOREVER_MS),
  /** All is done, but the program goes on. */
  async stay(_, face) {
    face.end({ error: null })
    await wait(FOREVER_MS)
  },
  /** The agent's own report that it couldn't go on. */
  fail: (error, face, { status }) => face.end({ error, status }),
  /** Without any report. */
  exit: code => code,
  async die(signal) {
    process.kill(process.pid, signal)
    await wait(60_000)
  },
}

/** Also to a pipe that is full. */
function writeAll(stream, text) {
  const bytes = Buffer.from(text)
  for (let at = 0; at < bytes.length; ) {
    try {
      at += writeSync(stream, bytes, at)
    } catch (error) {
      if (error.code !== 'EAGAIN') throw error
    }
  }
}

export const printEvent = event => writeAll(1, `${JSON.stringify(event)}\n`)

function takePlanned(folder, name, text) {
  const plans = join(folder, 'turns')
  for (const file of readdirSync(plans).sort()) {
    const path = join(plans, file)
    try {
      const { program, pattern, flags, steps } = JSON.parse(readFileSync(path, 'utf8'))
      if ((program && program !== name) || !new RegExp(pattern, flags).test(text)) continue
      unlinkSync(path)
      return steps
    } catch {
      // Another agent has just taken it.
    }
  }
}
