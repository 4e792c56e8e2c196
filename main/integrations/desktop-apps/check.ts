// Asks the MCP server of a desktop application whether the application itself answers.

import { setTimeout as wait } from 'node:timers/promises'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { ConnectorStatus } from '../../../common/connections'
import { productOf } from '../../../common/tools'
import { firstLine, tildify } from '../../core/process'
import {
  answerText,
  explainMcpError,
  ServerError,
  serverOf,
  toolList,
  withMcp,
  withMcpProgram,
} from '../mcp-client'
import type { McpApp } from './apps'

const CONNECT_MS = 15_000
const PROBE_MS = 6000
/** How often the application is asked before it counts as not answering. */
const PROBES = 3
/** How long to wait for the server to say that it is connected to the application. */
const READY_MS = 5000

interface AppAnswer extends Pick<ConnectorStatus, 'server' | 'tools'> {
  /** The path of the open document, with the home folder as "~". Null: none is open, or the application can't be asked. */
  document: string | null
  latencyMs: number
}

/** Throws, with a sentence for the user. `endpoint` is the server's program or address. */
export async function checkServer(app: McpApp, endpoint: string): Promise<AppAnswer> {
  const { server } = app
  const started = performance.now()
  const ask = async (client: Client, isReady: () => boolean) => {
    const { tools } = await client.listTools(undefined, { timeout: CONNECT_MS })
    const readyBy = Date.now() + READY_MS
    while (!isReady() && Date.now() < readyBy) await wait(50)

    const path = app.probe ? app.probe.document(await probe(client, app, app.probe)) : null
    const latencyMs = Math.round(performance.now() - started)
    return { server: serverOf(client), tools: toolList(tools), document: path && tildify(path), latencyMs }
  }

  try {
    if (server.transport === 'stdio') {
      const program = { command: endpoint, args: server.args }
      const use = (client: Client, stderr: () => string) => ask(client, () => server.ready.test(stderr()))
      return await withMcpProgram(program, use, { timeoutMs: CONNECT_MS })
    }
    const { StreamableHTTPClientTransport } = await import(
      '@modelcontextprotocol/sdk/client/streamableHttp.js'
    )
    const transport = new StreamableHTTPClientTransport(new URL(endpoint))
    return await withMcp(transport, client => ask(client, () => true), { timeoutMs: CONNECT_MS })
  } catch (error) {
    if ((error as Error).message) throw new Error(explainMcpError(error))
    const printedReason = error instanceof ServerError ? firstLine(error.stderr) : ''
    throw new Error(printedReason || `${productOf(app.toolId)} failed to start.`)
  }
}

/** The application's answer, or an empty text when it has no document open. Throws a sentence for the user when there is none. */
async function probe(client: Client, { appName }: McpApp, { tool, idle }: NonNullable<McpApp['probe']>) {
  let failure = ''
  for (let attempt = 0; attempt < PROBES; attempt++) {
    try {
      const answer = await client.callTool({ name: tool }, undefined, { timeout: PROBE_MS })
      const text = answerText(answer)
      if (!answer.isError) return text
      failure = firstLine(text) || 'The app reported an error.'
    } catch (error) {
      failure = (error as Error).message
    }
    if (idle.test(failure)) return ''
    if (/failed to connect/i.test(failure)) {
      throw new Error(`Couldn’t reach ${appName}. Make sure it’s open and signed in.`)
    }
  }
  throw new Error(
    `${appName} is open but didn’t answer (${failure}). Bring it to the front and check for a dialog.`,
  )
}
