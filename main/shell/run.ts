// Short-lived programs of the system that the shell hands a job to.

import { type ChildProcess, spawn } from 'node:child_process'
import type { Socket } from 'node:net'

export interface Command {
  program: string
  args: string[]
  env?: NodeJS.ProcessEnv
  /** On Windows: the arguments are quoted already, in the program's own way. */
  isQuoted?: boolean
}

/**
 * Runs a script on Windows. It goes in encoded, so that no quote in it is lost on the way. Texts of others don't stand in
 * the script, but in variables of its environment.
 */
export const powershell = (script: string, variables: Record<string, string> = {}): Command => ({
  program: 'powershell.exe',
  args: ['-NoProfile', '-STA', '-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')],
  env: { ...process.env, ...variables },
})

interface Outcome {
  /** Null: a signal ended it. */
  code: number | null
  output: string
  errors: string
}

/** Runs to the end. Rejects only when the program can't be started. */
export function run({ program, args, env }: Command): Promise<Outcome> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true })
    const texts = { output: '', errors: '' }
    child.stdout.setEncoding('utf8').on('data', part => {
      texts.output += part
    })
    child.stderr.setEncoding('utf8').on('data', part => {
      texts.errors += part
    })
    child.once('error', reject)
    child.once('close', code => resolve({ code, ...texts }))
  })
}

/** Runs until it is killed or the application ends: its input is a pipe, whose end it notices. */
export function runBeside({ program, args, env }: Command): ChildProcess {
  const child = spawn(program, args, { env, stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true })
  child.once('error', () => {}).unref()
  for (const pipe of [child.stdin, child.stdout] as unknown as Socket[]) pipe.on('error', () => {}).unref()
  return child
}

/** A program that has run for so long without a failure has taken what it was given. */
const TAKEN_MS = 5000

/**
 * Hands something to a program of the user's desktop. Some such programs end at once and some only with the window that
 * they open, so one that runs for a while has taken it. It outlives this application.
 */
export function handOver({ program, args, env, isQuoted }: Command): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      env,
      stdio: 'ignore',
      detached: true,
      windowsHide: true,
      windowsVerbatimArguments: isQuoted,
    })
    const takenTimer = setTimeout(resolve, TAKEN_MS)
    child.unref()
    child.once('error', reject)
    child.once('exit', code => {
      clearTimeout(takenTimer)
      // The programs of Windows say nothing useful by their exit code.
      if (code === 0 || process.platform === 'win32') resolve()
      else reject(new Error(`${program} failed with exit code ${code}.`))
    })
  })
}
