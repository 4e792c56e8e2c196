// The tools that read projects, stages and runs, as the signed-in user sees them. They are tools of the application's MCP server that
// only read. Support calls them on a server of its own, to which a client within this process is connected.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js'
import { jsonIn } from '../../../../common/json'
import { onceAtATime } from '../../../core/once-at-a-time'
import { messageOf } from '../../../core/result'
import { shell } from '../../../core/shell'
import {
  type SupportArgs,
  type SupportCall,
  type SupportErrorCode,
  type SupportTool,
  SupportToolError,
  type TextBlock,
} from '../tool'
import { cut, fits, jsonBlocks, textBlocks } from './results'

/**
 * Being listed here isn't enough: `selectReadOnly` also wants the tool's own read-only mark. A
 * name that the catalogue doesn't register simply yields no tool.
 */
const PIPELINE_TOOLS = [
  'list_workspaces',
  'list_projects',
  'get_project',
  'get_stages',
  'list_runs',
  'get_run',
  'get_run_logs',
  'get_artifacts',
  'read_artifact',
  'list_iterations',
  'list_backlog',
  'team_overview',
]
/** The name under which the user finds these calls in the list of other programs' calls. */
const CLIENT_NAME = 'plovin-remote-support'
const CALL_TIMEOUT_MS = 25_000
const LONGEST_MESSAGE = 480

/**
 * Null until `prepare` has gone through to its end. Client and tools are set together, so whoever
 * finds a value here can use both.
 */
let prepared: { client: Client; tools: Tool[] } | null = null

/** Starts the server and its client, if they aren't there yet. When that fails, the next call tries again. */
export const preparePipeline = onceAtATime(async () => {
  // A failure is logged and not passed on, so whoever waits for this can't tell from the promise
  // whether the tools are there; `pipelineTools` then gives an empty list.
  if (prepared) return
  await prepare().catch(error => {
    const message = messageOf(error)
    console.warn(`[plovin] remote support: the pipeline tools couldn’t be prepared: ${message}`)
  })
})

async function prepare(): Promise<void> {
  // Imported here and not at the top, so that the protocol's library is loaded only when the tools
  // are first prepared.
  const [{ McpServer }, { Client }, { InMemoryTransport }, { registerCatalog }] = await Promise.all([
    import('@modelcontextprotocol/sdk/server/mcp.js'),
    import('@modelcontextprotocol/sdk/client/index.js'),
    import('@modelcontextprotocol/sdk/inMemory.js'),
    import('../../mcp-tools'),
  ])

  const version = shell().app.version || '0.0.0'
  const server = new McpServer(
    { name: 'plovin-arbenza', version },
    { instructions: 'Plovin Arbenza on this computer, read by Plovin support.' },
  )
  // The catalogue is registered before the server connects, because the library refuses new
  // capabilities on a connected server.
  registerCatalog(server)

  const [clientTransport, serverTransport] = InMemoryTransport.createLinkedPair()
  // The server connects first: the client's `connect` waits for the answer to its greeting, which
  // would never come from a server that isn't listening yet.
  await server.connect(serverTransport)
  const client = new Client({ name: CLIENT_NAME, version })
  await client.connect(clientTransport)

  const { tools } = await client.listTools()
  // Set as the last step, so an error in any step above leaves null and the next call starts
  // afresh.
  prepared = { client, tools: selectReadOnly(tools) }
}

/**
 * The comparison with `true` is strict, so a listed tool without annotations is dropped as well.
 */
const selectReadOnly = (tools: Tool[]): Tool[] =>
  tools.filter(({ name, annotations }) => PIPELINE_TOOLS.includes(name) && annotations?.readOnlyHint === true)

export const pipelineTools = (): SupportTool[] => prepared?.tools.map(toolOf) ?? []

function toolOf({ name, title, description, inputSchema }: Tool): SupportTool {
  // Takes out the schema's `$schema` and makes sure that `type` is "object"; a tool without a
  // schema gets just that type.
  const { $schema: _, ...schema } = inputSchema ?? {}
  const words = [title, description].filter(Boolean).join(' — ')
  return {
    name,
    group: 'pipeline',
    description: `${words} (Pipeline API, read only, as the signed-in person.)`,
    inputSchema: { ...schema, type: 'object' },
    run: (args, call) => relay(name, args, call),
  }
}

/** The code of the protocol's library for a request that took too long. */
const REQUEST_TIMEOUT = -32001

/**
 * Passes a call on to the client and turns every failure into a `SupportToolError` with one of
 * support's codes.
 */
async function relay(name: string, args: SupportArgs, { signal }: SupportCall): Promise<TextBlock[]> {
  // Checked with every call, so a name outside the filtered list never reaches the client, even if
  // the server has such a tool.
  if (!prepared?.tools.some(tool => tool.name === name)) {
    throw new SupportToolError('unknown_tool', `${name} isn’t available.`)
  }
  let result: CallToolResult
  try {
    const limits = { signal, timeout: CALL_TIMEOUT_MS }
    result = (await prepared.client.callTool({ name, arguments: args }, undefined, limits)) as CallToolResult
  } catch (error) {
    // This comes before the look at the error's code, since an aborted request rejects too and
    // would otherwise count as an internal error.
    if (signal.aborted) throw new SupportToolError('cancelled', 'The call was cancelled.')
    const message = messageOf(error)
    const isLate = (error as { code?: unknown }).code === REQUEST_TIMEOUT
    throw supportError(isLate ? 'timeout' : 'internal_error', message)
  }
  return toSupportContent(result)
}

const supportError = (code: SupportErrorCode, message: string) =>
  new SupportToolError(code, cut(message, LONGEST_MESSAGE))

/** The tools' error codes, and which codes support gets for them. All others are internal errors. */
const MAPPED: Record<string, SupportErrorCode> = {
  not_found: 'not_found',
  validation_failed: 'invalid_args',
  invalid_args: 'invalid_args',
}

export function toSupportContent({
  content,
  isError,
}: Pick<CallToolResult, 'content' | 'isError'>): TextBlock[] {
  const texts: string[] = []
  const skipped: string[] = []
  // Content that isn't a list counts as empty. Blocks without text are only counted by type, for
  // the note below.
  for (const block of Array.isArray(content) ? content : []) {
    if (block.type === 'text') texts.push(block.text)
    else if (block.type === 'resource' && 'text' in block.resource) texts.push(block.resource.text)
    else skipped.push(block.type ?? 'unknown')
  }

  const text = texts.join('\n\n')
  if (isError) {
    // A failed tool is expected to write JSON such as
    // {"error":{"code":"validation_failed","message":"…"}}, which becomes 'invalid_args' here. Any
    // other text is passed on as an internal error.
    const error = errorOf(text)
    if (!error) throw supportError('internal_error', text || 'The local MCP tool failed.')
    // Without `hasOwn`, a code such as "constructor" would find what the object inherits instead
    // of a support code.
    const code = Object.hasOwn(MAPPED, error.code) ? MAPPED[error.code]! : 'internal_error'
    throw supportError(code, `${error.code}: ${error.message}`)
  }

  // Two images and an audio block give "[3 blocks of another type (image, audio) left out]".
  const blocks = skipped.length === 1 ? 'block' : 'blocks'
  const types = [...new Set(skipped)].join(', ')
  const note = skipped.length ? `\n\n[${skipped.length} ${blocks} of another type (${types}) left out]` : ''

  if (fits(text + note)) return textBlocks(text + note)
  // Data is shortened inside its lists and strings, so that it stays readable JSON; other text is
  // just cut at the end.
  const data = jsonIn(text)
  return data === undefined
    ? textBlocks(text + note, 'filter the request')
    : jsonBlocks(data, 'filter the request (projectId, stage, limit) or read one item')
}

function errorOf(text: string): { code: string; message: string } | null {
  const { code, message } = (jsonIn(text) as { error?: Record<string, unknown> } | null)?.error ?? {}
  return typeof code === 'string' ? { code, message: String(message ?? '') } : null
}
