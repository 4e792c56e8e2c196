// Turns of an agent, real or scripted, with everything around it that they need.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { runCodexTurn } from '../../main/agents/codex/run'
import { testAgents } from '../../main/agents/for-tests'
import { runAgentTurn } from '../../main/agents/run-turn'
import type { AgentTurnOptions } from '../../main/agents/turn'
import { readCalls } from '../doubles/log'
import { makeModel } from '../doubles/model'
import type { TurnStep } from '../doubles/programs'
import { type Agent, CALLS, realEnv } from './programs'

/**
 * Codex is missing, so the lookup in `run` compiles only after the check for codex has narrowed
 * `agent`.
 */
const ENGINE = { claude: 'claude_code', gemini: 'gemini', opencode: 'opencode' } as const

export const isReal = (kind: string) => kind === 'real'

export async function world(kind: string, agent: Agent) {
  const folder = mkdtempSync(join(tmpdir(), 'model-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const log = join(folder, 'calls.jsonl')
  const model = makeModel(log)
  const agents = await testAgents(isReal(kind) ? [] : [agent], { gateway: model.serve })
  const env = isReal(kind) ? realEnv(agents) : agents.env
  const run = (prompt: string, options: Partial<AgentTurnOptions> = {}) => {
    // `options` comes last, so a test that passes its own `env` replaces the one chosen above.
    const turn = agents.turn(prompt, { env, ...options })
    return agent === 'codex'
      ? runCodexTurn({ ...turn, plovin: { model: 'm1', token: 'gateway-key' } })
      : runAgentTurn({ agent: { engine: ENGINE[agent], reason: null }, ...turn })
  }
  /** What the model says to the real agent is what its stand-in does. */
  const plan = (steps: TurnStep[]) => {
    if (!isReal(kind)) return agents.planTurn(/./, steps)
    // The checks are independent: a step with both `say` and `write` plans two replies, the text
    // first.
    for (const step of steps) {
      const calls = CALLS[agent]
      if ('say' in step) model.plan(/./, { text: step.say })
      // The step's path is relative to the agent's working folder, and the tool call gets it
      // joined to that.
      if ('write' in step) model.plan(/./, { call: calls.write(join(agents.cwd, step.write), step.content) })
      if ('run' in step) model.plan(/./, { call: calls.run(step.run) })
    }
  }
  // `asked` reads the log anew at each call, so it includes requests made since the last one.
  return { ...agents, env, model, run, plan, asked: () => readCalls(log) }
}
