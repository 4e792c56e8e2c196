// What a tool of the catalog is, and how it comes onto a server. The tools are made once: every session shares them.

import type { McpServer, ToolCallback } from '@modelcontextprotocol/sdk/server/mcp.js'
import type { z } from 'zod'
import type { Result } from '../../core/result'
import { fromApi } from './results'
import { clientNameOf, runTool } from './run-tool'

export interface Call {
  /** Who asks, as it calls itself. */
  client: string
  /** Fires when the call is taken back. */
  signal: AbortSignal
}

interface Tool<Input extends z.ZodObject> {
  name: string
  title: string
  description: string
  input?: Input
  /**
   * Only for one that changes nothing at all: some clients then call it without asking their user, and remote support may
   * use it.
   */
  readOnly?: true
  run(args: z.output<Input>, call: Call): Result<unknown> | Promise<Result<unknown>>
}

type Register = (server: McpServer) => void

export const tool =
  <Input extends z.ZodObject>({ name, title, description, input, readOnly, run }: Tool<Input>): Register =>
  server => {
    const about = { title, description, ...(readOnly && { annotations: { readOnlyHint: true } }) }
    const answer = (args: z.output<Input>, { signal }: { signal: AbortSignal }) =>
      runTool(server, name, () => fromApi(run(args, { client: clientNameOf(server), signal })))
    if (input) {
      server.registerTool(name, { ...about, inputSchema: input }, answer as unknown as ToolCallback<Input>)
    } else {
      server.registerTool(name, about, extra => answer({} as z.output<Input>, extra))
    }
  }

export const registering =
  (...tools: Register[]): Register =>
  server => {
    for (const register of tools) register(server)
  }
