// Talks to MCP servers for as long as one piece of work needs them. The library is loaded when a server is first used.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { ConnectorTool } from '../../common/connections'
import { certificateProblem, codeOf } from '../../common/node/trust'
import type { Env } from '../core/platform'
import { redact, shortened, trackTransport } from '../core/process'
import { shell } from '../core/shell'
import { within } from '../core/time-limit'

/** How many characters of a server's error output are kept. */
const STDERR_TAIL = 2000
/** In bytes. The limit is high because a whole design document can come as one message. */
const LONGEST_MESSAGE = 64 * 1024 * 1024

interface Options {
  signal?: AbortSignal
  /** How long the server may take to answer the first request. */
  timeoutMs?: number
}

/** Connects to a server, lets `use` work with it, and closes the connection afterwards in any case. */
export async function withMcp<T>(
  transport: Transport,
  use: (client: Client) => Promise<T>,
  options: Options = {},
): Promise<T> {
  const client = await connectClient(transport, options)
  try {
    return await use(client)
  } finally {
    await client.close().catch(() => {})
  }
}

/**
 * Makes one request with a signal of its own. The library never removes its listener from a signal, so with a signal that lives long
 * every answer would stay in memory. `AbortSignal.any` wouldn't help: its signal lives as long as the listener.
 */
async function withOwnSignal<T>(
  signal: AbortSignal | undefined,
  request: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const ownController = new AbortController()
  const stop = () => ownController.abort(signal?.reason)
  if (signal?.aborted) stop()
  signal?.addEventListener('abort', stop)
  try {
    return await request(ownController.signal)
  } finally {
    signal?.removeEventListener('abort', stop)
  }
}

async function connectClient(transport: Transport, { signal, timeoutMs }: Options): Promise<Client> {
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js')
  const client = new Client({ name: 'plovin-arbenza', version: shell().app.version })
  try {
    await withOwnSignal(signal, own => client.connect(transport, { signal: own, timeout: timeoutMs }))
    return client
  } catch (error) {
    await client.close().catch(() => {})
    throw error
  }
}

interface ServerProgram {
  command: string
  args: string[]
  cwd?: string
  /** Without one, the library gives the server hardly more than PATH and the home folder. */
  env?: Env
}

/** Starts a server, lets `use` work with it, and ends it afterwards. `stderr()` answers the end of its error output. */
export async function withMcpProgram<T>(
  program: ServerProgram,
  use: (client: Client, stderr: () => string) => Promise<T>,
  options: Options = {},
): Promise<T> {
  const { client, stderr } = await startMcpProgram(program, options)
  try {
    return await use(client, stderr)
  } catch (error) {
    throw new ServerError(error as Error, stderr())
  } finally {
    await client.close().catch(() => {})
  }
}

/** Starts a server that goes on until the caller closes its client. */
export async function startMcpProgram(
  { env, ...program }: ServerProgram,
  options: Options = {},
): Promise<{ client: Client; stderr: () => string }> {
  const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js')
  const transport = new StdioClientTransport({
    ...program,
    env: env && withoutUndefined(env),
    stderr: 'pipe',
    maxBufferSize: LONGEST_MESSAGE,
  })
  const stderr = captureStderr(transport)
  // When the application ends, the server has to be ended as well.
  const noteStarted = trackTransport(transport, program.command)
  try {
    const client = await connectClient(transport, options)
    noteStarted()
    return { client, stderr }
  } catch (error) {
    throw new ServerError(error as Error, stderr())
  }
}

/** The protocol's own number for a server that has ended. */
const CONNECTION_CLOSED = -32000

/** A failure of a server program, with the end of its error output. The message is empty when the program has simply ended. */
export class ServerError extends Error {
  readonly code: unknown

  constructor(
    cause: Error & { code?: unknown },
    readonly stderr: string,
  ) {
    super(cause.code === CONNECTION_CLOSED ? '' : cause.message, { cause })
    this.code = cause.code
  }
}

function captureStderr(transport: { stderr: NodeJS.EventEmitter | null }): () => string {
  let tail = ''
  transport.stderr?.on('data', (piece: Buffer) => {
    tail = (tail + piece).slice(-STDERR_TAIL)
  })
  return () => redact(tail)
}

const withoutUndefined = (env: Env): Record<string, string> =>
  Object.fromEntries(Object.entries(env).filter((entry): entry is [string, string] => entry[1] !== undefined))

/** In characters. These texts are only for people to look at: agents ask the server themselves. */
const LONGEST_TEXT = 300
const LONGEST_NAME = 100

export const toolList = (tools: { name: string; description?: string }[]): ConnectorTool[] =>
  tools.map(({ name, description }) => ({
    name: shortened(name, LONGEST_NAME),
    description: description ? shortened(description, LONGEST_TEXT) : null,
  }))

const MOST_PAGES = 10

/** Reads the whole list of a server's tools, which comes in pages. The time limit in the options is for each page. */
export async function allTools(
  client: Client,
  { signal, ...options }: RequestOptions,
): Promise<ConnectorTool[]> {
  const all: ConnectorTool[] = []
  let cursor: string | undefined
  for (let page = 0; page < MOST_PAGES; page++) {
    const { tools, nextCursor } = await withOwnSignal(signal, own =>
      client.listTools({ cursor }, { ...options, signal: own }),
    )
    all.push(...toolList(tools))
    cursor = nextCursor
    if (!cursor) break
  }
  return all
}

export function serverOf(client: Client): { name: string; version: string } | null {
  const { name, version } = client.getServerVersion() ?? {}
  return name
    ? { name: shortened(name, LONGEST_NAME), version: shortened(version ?? '', LONGEST_NAME) }
    : null
}

export const callTool = (
  client: Client,
  call: Parameters<Client['callTool']>[0],
  { signal, ...options }: RequestOptions,
): ReturnType<Client['callTool']> =>
  withOwnSignal(signal, own => client.callTool(call, undefined, { ...options, signal: own }))

/** The texts of a tool's answer, in their order. */
export function answerText(answer: object): string {
  const { content } = answer as { content?: unknown }
  const parts = Array.isArray(content) ? (content as { type?: string; text?: string }[]) : []
  return parts.flatMap(part => (part.type === 'text' && part.text) || []).join('\n')
}

const EXCHANGE_MS = 15_000

/** A `fetch` with a short time limit, for the small requests of an authorization. */
export const boundedFetch =
  (signal?: AbortSignal) =>
  (url: string | URL, init?: RequestInit): Promise<Response> =>
    fetch(url, { ...init, signal: within(EXCHANGE_MS, signal, init?.signal) })

/** In bytes. No real answer is so long, and one without end would fill the memory. */
const LONGEST_ANSWER = 32 * 1024 * 1024

/** A `fetch` whose answers fail when they get too long, for servers that anybody may run. */
export const limitedFetch =
  (ask = fetch): typeof fetch =>
  async (url, init) => {
    const response = await ask(url, init)
    if (!response.body) return response
    let size = 0
    const counted = new TransformStream<Uint8Array, Uint8Array>({
      transform(part, next) {
        size += part.length
        if (size > LONGEST_ANSWER) next.error(new Error('It answered with far more than it was asked for.'))
        else next.enqueue(part)
      },
    })
    const { status, statusText, headers } = response
    return new Response(response.body.pipeThrough(counted), { status, statusText, headers })
  }

/** The protocol's own number for a request that was not answered. */
const NO_ANSWER = -32001

/** Why a server can't be used, in a sentence. When a proxy has sent a web page instead, the page isn't shown. */
export function explainMcpError(error: unknown): string {
  const { name, message, code, cause } = error as Error & { code?: unknown }
  const answeredByOther =
    'Something else answered in place of the MCP server: a proxy, or the sign-in page of a network.'

  // So the library fails when the answer was no message of the protocol.
  if (/ZodError$|^SyntaxError$/.test(name)) return answeredByOther
  if (name === 'TimeoutError' || code === NO_ANSWER) return 'The MCP server didn’t answer in time.'
  if (message === 'fetch failed') {
    const reason = certificateProblem(cause) ?? codeOf(cause)
    return reason ? `Couldn’t reach the MCP server (${reason}).` : 'Couldn’t reach the MCP server.'
  }
  if (typeof code === 'number' && message.startsWith('Streamable HTTP error')) {
    return code >= 400 ? `The MCP server answered with an error (HTTP ${code}).` : answeredByOther
  }
  const isPage = !message || /Raw body:|<!doctype|<html/i.test(message)
  return isPage ? 'Couldn’t reach the MCP server.' : shortened(message, LONGEST_TEXT)
}
