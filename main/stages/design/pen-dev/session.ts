// Talks with Pen.dev's MCP server, which passes scripts on to the running application.

import { setTimeout as wait } from 'node:timers/promises'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { penGuardLine } from '../../../agents'
import { firstLine } from '../../../core/process'
import { answerText, callTool, penDev, ServerError, withMcpProgram } from '../../../integrations'
import { IN_DESIGN, PenError, type PenFile } from './records'
import { RESULT } from './scripts'

/** For a script, unless it is given less. */
const CALL_MS = 120_000
/** For the server's start. */
const CONNECT_MS = 30_000
/** For the server to find the application. */
const REGISTER_MS = 5000
/** For the question which document is shown. */
const STATE_MS = 15_000

export interface Session {
  /** Whether the server has found the application. One that hasn't when it starts never will. */
  isRegistered: boolean
  /** Runs a script in the project's document, and gives its answer. */
  execute<T>(script: string, timeoutMs?: number): Promise<T>
  /** Gives the script's answer as the JSON text that it is. */
  print(script: string, timeoutMs?: number): Promise<string>
  /** The path of the document that Pen.dev shows. Null when it doesn't tell. */
  documentShown(): Promise<string | null>
}

export interface Target {
  /** The path of the server's program. */
  command: string
  file: Pick<PenFile, 'checkout' | 'projectId'>
  /** The absolute path of the design file. */
  document: string
  signal?: AbortSignal
}

/** Has a session for as long as `use` takes. Rejects with what `use` rejects with, or with a PenError when there is no session. */
export async function withSession<T>(
  { command, file, document, signal }: Target,
  use: (session: Session) => Promise<T>,
): Promise<T> {
  let work: Promise<T> | undefined
  const start = async (client: Client, stderr: () => string) => {
    const call = (name: string, args: object, timeout: number) =>
      callForText(client, { name, arguments: { ...args } }, { timeout, signal }).catch(error => {
        throw signal?.aborted ? stoppedError() : toPenError(error, stderr())
      })
    const print = async (script: string, timeoutMs = CALL_MS) => {
      const input = `${penGuardLine(file.projectId)} ${script}`
      return resultIn(await call('execute', { filePath: document, input }, timeoutMs))
    }
    const session: Session = {
      isRegistered: await waitUntilRegistered(stderr),
      print,
      execute: async (...script) => parseResult(await print(...script)),
      documentShown: async () => {
        const answer = await call('get_app_state', {}, STATE_MS).catch(() => '')
        return penDev.probe?.document(answer) ?? null
      },
    }
    work = use(session)
    await work
  }

  try {
    await withMcpProgram({ command, args: penDev.server.args }, start, { signal, timeoutMs: CONNECT_MS })
  } catch (error) {
    // Once `use` was called, its own result or error counts: the error here only wraps that.
    if (work) return work
    if (signal?.aborted) throw stoppedError()
    const reason = error instanceof ServerError ? firstLine(error.message, error.stderr) : String(error)
    throw new PenError(`Pen.dev’s MCP server didn’t start: ${reason || 'it ended at once.'}`, 'unreachable')
  }
  return work as Promise<T>
}

export const stoppedError = () => new PenError('Stopped.', 'failed')

async function waitUntilRegistered(stderr: () => string): Promise<boolean> {
  const isReady = () => penDev.server.ready.test(stderr())
  const until = Date.now() + REGISTER_MS
  while (!isReady() && Date.now() < until) await wait(50)
  return isReady()
}

async function callForText(...call: Parameters<typeof callTool>): Promise<string> {
  const answer = await callTool(...call)
  const text = answerText(answer)
  if (answer.isError) throw new Error(text)
  return text
}

function toPenError({ message }: Error, stderr: string): PenError {
  // The first is thrown when another document is open, the second when none is.
  if (message.includes('PLOVIN_WRONG_DOCUMENT') || penDev.probe?.idle.test(message)) return notOpenError()
  if (/failed to connect/i.test(message)) {
    return new PenError('Couldn’t reach Pen.dev. Make sure it’s open.', 'unreachable', IN_DESIGN)
  }
  if (/timed out/i.test(message)) {
    return new PenError('Pen.dev doesn’t answer. Quit it, then try again.', 'failed', { isSilent: true })
  }
  const reason = message.replace(/^MCP error -?\d+:\s*/, '')
  return new PenError(firstLine(reason, stderr) || 'Pen.dev failed.', 'failed')
}

export const notOpenError = () =>
  new PenError('design.pen isn’t open in Pen.dev.', 'wrong_document', IN_DESIGN)

/** The JSON that a script has printed among other lines. */
function resultIn(answer: string): string {
  const resultLine = answer.split('\n').find(line => line.startsWith(RESULT))
  if (resultLine === undefined) throw new PenError('Pen.dev returned no result.', 'failed')
  return resultLine.slice(RESULT.length)
}

function parseResult<T>(json: string): T {
  try {
    return JSON.parse(json)
  } catch (error) {
    throw new PenError((error as Error).message, 'failed')
  }
}
