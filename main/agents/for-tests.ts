// For the tests of turns: agents that do what a test has planned, and the services that the application asks about them.

import { mkdirSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { readCalls } from '../../test/doubles/log'
import { type Serve, startWebDoubles } from '../../test/doubles/web'
import { loadConfig, setConfig } from '../core/config'
import type { Env } from '../core/platform'
import { testTools } from '../integrations/for-tests'
import { sessionChanged, setIdTokenSource } from '../session/id-token'
import { handInToAgents, type Neighbours, neighbours } from './neighbours'
import type { AgentTurnOptions, TurnBlock, TurnEvent } from './turn'

interface Platform {
  /** The workspace's tools that are connected; null: the service doesn't answer. */
  connected?: readonly string[] | null
  models?: readonly string[]
  /** Settings besides the addresses. */
  settings?: Env
  /** Answers what agents ask the gateway's models. */
  gateway?: Serve
}

/** The named agents are installed. The platform gives a new gateway key each time that it is asked: "gateway-key-1" … */
export async function testAgents(
  agents: readonly string[],
  { connected = null, models = ['m1'], settings, gateway }: Platform = {},
) {
  const tools = testTools(...agents)
  const cwd = join(tools.folder, 'checkout')
  mkdirSync(cwd)
  let keys = 0
  const answer = (response: ServerResponse, body: unknown) => {
    response.writeHead(200, { 'content-type': 'application/json' })
    response.end(JSON.stringify(body))
  }
  const log = join(tools.folder, 'web.jsonl')
  const web = await startWebDoubles(log, {
    pipeline(_: IncomingMessage, response, path) {
      if (path === '/integrations' && connected) {
        answer(response, { data: connected.map(toolId => ({ toolId, status: 'connected' })) })
      }
    },
    platform(request, response, path) {
      if (path === '/api/auth/litellm-token') {
        answer(response, { data: { token: `gateway-key-${String(++keys)}` } })
      }
      const row = {
        type: 'chat',
        supports_tool_use: true,
        input_cost_per_token: 1e-6,
        output_cost_per_token: 2e-6,
      }
      if (path === '/v1/models-list') {
        answer(
          response,
          models.map(id => ({ id, ...row })),
        )
      }
      return gateway?.(request, response, path)
    },
  })
  setConfig(
    loadConfig({
      PLOVIN_SHELL_ENV: 'inherit',
      PLOVIN_PIPELINE_API_URL: web.address('pipeline'),
      PLOVIN_B2C_URL: web.address('platform'),
      ...settings,
    }),
  )
  setIdTokenSource(async () => 'id-token')
  sessionChanged()
  const before = { ...neighbours() }
  onTestFinished(async () => {
    handInToAgents(before)
    await web.close()
  })

  const blocks: TurnBlock[] = []
  const events: TurnEvent[] = []
  return {
    ...tools,
    cwd,
    /** Where the gateway answers. */
    platform: web.address('platform'),
    blocks,
    events,
    /** What the screen shows of the blocks. */
    shown: () => blocks.map(block => (block.kind === 'text' ? block.text : block.summary)),
    handIn: (parts: Partial<Neighbours>) => handInToAgents(parts),
    /** Requests that nobody knows. */
    unknownRequests: () => readCalls(log),
    turn: (prompt: string, options: Partial<AgentTurnOptions> = {}): AgentTurnOptions => ({
      cwd,
      prompt,
      sessionId: null,
      env: tools.env,
      onBlock: block => void blocks.push(block),
      onEvent: event => void events.push(event),
      ...options,
    }),
  }
}
