// Talks to MCP servers for as long as one piece of work needs them. The library is loaded when a server is first used.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { Env } from '../core/platform'
import { redact, trackTransport } from '../core/process'
import { shell } from '../core/shell'
import type { ConnectorTool } from './connector'

const STDERR_TAIL = 2000

interface Options {
  signal?: AbortSignal
  /** For the first exchange. */
  timeoutMs?: number
}

/** The connection is closed afterwards, whatever happened. */
export async function withMcp<T>(
  transport: Transport,
  use: (client: Client) => Promise<T>,
  { signal, timeoutMs }: Options = {},
): Promise<T> {
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js')
  const client = new Client({ name: 'plovin-arbenza', version: shell().app.version })
  try {
    await client.connect(transport, { signal, timeout: timeoutMs })
    return await use(client)
  } finally {
    await client.close().catch(() => {})
  }
}

export interface ServerProgram {
  command: string
  args: string[]
  cwd?: string
  /** Without one, the server gets hardly more than its search path. */
  env?: Env
}

/** Starts a server for this work alone. `stderr` tells the last that it has said there. */
export async function withMcpProgram<T>(
  { env, ...program }: ServerProgram,
  use: (client: Client, stderr: () => string) => Promise<T>,
  options: Options = {},
): Promise<T> {
  const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js')
  const transport = new StdioClientTransport({ ...program, env: env && definite(env), stderr: 'pipe' })
  const stderr = captureStderr(transport)
  const started = trackTransport(transport, program.command)
  try {
    return await withMcp(
      transport,
      client => {
        started()
        return use(client, stderr)
      },
      options,
    )
  } catch (error) {
    throw new ServerError(error as Error, stderr())
  }
}

/** What went wrong with a server program, with what it said itself. */
export class ServerError extends Error {
  constructor(
    cause: Error,
    readonly stderr: string,
  ) {
    super(cause.message, { cause })
  }
}

export function captureStderr(transport: { stderr: NodeJS.EventEmitter | null }): () => string {
  let tail = ''
  transport.stderr?.on('data', (piece: Buffer) => {
    tail = (tail + piece).slice(-STDERR_TAIL)
  })
  return () => redact(tail)
}

const definite = (env: Env): Record<string, string> =>
  Object.fromEntries(Object.entries(env).filter((entry): entry is [string, string] => entry[1] !== undefined))

export const toolList = (tools: { name: string; description?: string }[]): ConnectorTool[] =>
  tools.map(({ name, description }) => ({ name, description: description ?? null }))

export function serverOf(client: Client): { name: string; version: string } | null {
  const { name, version } = client.getServerVersion() ?? {}
  return name ? { name, version: version ?? '' } : null
}

/** The texts of a tool's answer, in their order. */
export function answerText(answer: object): string {
  const { content } = answer as { content?: unknown }
  const parts = Array.isArray(content) ? (content as { type?: string; text?: string }[]) : []
  return parts.flatMap(part => (part.type === 'text' && part.text) || []).join('\n')
}
