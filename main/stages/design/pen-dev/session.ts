// One session with Pen.dev's MCP server, which passes scripts on to the running application.

import { setTimeout as wait } from 'node:timers/promises'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { penGuardLine } from '../../../agents'
import { firstLine } from '../../../core/process'
import { answerText, callTool, penDev, ServerError, withMcpProgram } from '../../../integrations'
import { IN_DESIGN, PenError, type PenFile } from './records'
import { RESULT } from './scripts'

const CALL_MS = 120_000
const CONNECT_MS = 30_000
const REGISTER_MS = 5000
const STATE_MS = 15_000

export interface Session {
  /** The server has found the application. One that hasn't never will. */
  registered: boolean
  execute<T>(script: string, timeoutMs?: number): Promise<T>
  /** The same as JSON. */
  print(script: string, timeoutMs?: number): Promise<string>
  /** The path of the document on show; null when Pen.dev doesn't tell. */
  shown(): Promise<string | null>
}

export interface Target {
  /** The server's program. */
  command: string
  file: Pick<PenFile, 'checkout' | 'projectId'>
  /** The absolute path of the file. */
  document: string
  signal?: AbortSignal
}

/** Rejects with what `use` rejects with, else with a PenError. */
export async function withSession<T>(
  { command, file, document, signal }: Target,
  use: (session: Session) => Promise<T>,
): Promise<T> {
  let work: Promise<T> | undefined
  const start = async (client: Client, stderr: () => string) => {
    const call = (name: string, args: object, timeout: number) =>
      ask(client, { name, arguments: { ...args } }, { timeout, signal }).catch(error => {
        throw signal?.aborted ? stopped() : explained(error, stderr())
      })
    const print = async (script: string, timeoutMs = CALL_MS) => {
      const input = `${penGuardLine(file.projectId)} ${script}`
      return resultIn(await call('execute', { filePath: document, input }, timeoutMs))
    }
    const session: Session = {
      registered: await isRegistered(stderr),
      print,
      execute: async (...script) => parsed(await print(...script)),
      shown: async () => {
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
    if (work) return work
    if (signal?.aborted) throw stopped()
    const said = error instanceof ServerError ? firstLine(error.message, error.stderr) : String(error)
    throw new PenError(`Pen.dev’s MCP server didn’t start: ${said || 'it ended at once.'}`, 'unreachable')
  }
  return work as Promise<T>
}

export const stopped = () => new PenError('Stopped.', 'failed')

async function isRegistered(stderr: () => string): Promise<boolean> {
  const seen = () => penDev.server.ready.test(stderr())
  for (const until = Date.now() + REGISTER_MS; !seen() && Date.now() < until; ) await wait(50)
  return seen()
}

async function ask(...call: Parameters<typeof callTool>): Promise<string> {
  const answer = await callTool(...call)
  const text = answerText(answer)
  if (answer.isError) throw new Error(text)
  return text
}

function explained({ message }: Error, stderr: string): PenError {
  // Without any document, it isn't ours that is open.
  if (message.includes('PLOVIN_WRONG_DOCUMENT') || penDev.probe?.idle.test(message)) return notOpen()
  if (/failed to connect/i.test(message)) {
    return new PenError('Couldn’t reach Pen.dev. Make sure it’s open.', 'unreachable', IN_DESIGN)
  }
  if (/timed out/i.test(message)) {
    return new PenError('Pen.dev doesn’t answer. Quit it, then try again.', 'failed', { isSilent: true })
  }
  const reason = message.replace(/^MCP error -?\d+:\s*/, '')
  return new PenError(firstLine(reason, stderr) || 'Pen.dev failed.', 'failed')
}

export const notOpen = () => new PenError('design.pen isn’t open in Pen.dev.', 'wrong_document', IN_DESIGN)

function resultIn(answer: string): string {
  const line = answer.split('\n').find(each => each.startsWith(RESULT))
  if (line === undefined) throw new PenError('Pen.dev returned no result.', 'failed')
  return line.slice(RESULT.length)
}

function parsed<T>(json: string): T {
  try {
    return JSON.parse(json)
  } catch (error) {
    throw new PenError((error as Error).message, 'failed')
  }
}
