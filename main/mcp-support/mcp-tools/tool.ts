// Defines a tool of the catalog and registers it on a server. Each tool is defined once, and the servers of all sessions share it.

import type { McpServer, ToolCallback } from '@modelcontextprotocol/sdk/server/mcp.js'
import type { z } from 'zod'
import type { Result } from '../../core/result'
import { fromApi } from './results'
import { clientNameOf, runTool } from './run-tool'

export interface Call {
  /** The name that the calling program gives itself. */
  client: string
  /** Fires when the calling program cancels the call. */
  signal: AbortSignal
}

interface Tool<Input extends z.ZodObject> {
  name: string
  title: string
  description: string
  input?: Input
  /** Only for a tool that changes nothing at all. Some clients call it without asking their user, and support people may use it. */
  readOnly?: true
  run(args: z.output<Input>, call: Call): Result<unknown> | Promise<Result<unknown>>
}

type Register = (server: McpServer) => void

export const tool =
  <Input extends z.ZodObject>({ name, title, description, input, readOnly, run }: Tool<Input>): Register =>
  server => {
    const metadata = { title, description, ...(readOnly && { annotations: { readOnlyHint: true } }) }
    const answer = (args: z.output<Input>, { signal }: { signal: AbortSignal }) =>
      runTool(server, name, () => fromApi(run(args, { client: clientNameOf(server), signal })))
    if (input) {
      server.registerTool(name, { ...metadata, inputSchema: input }, answer as unknown as ToolCallback<Input>)
    } else {
      server.registerTool(name, metadata, extra => answer({} as z.output<Input>, extra))
    }
  }

export const registerAll =
  (...tools: Register[]): Register =>
  server => {
    for (const register of tools) register(server)
  }
