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
import { type Agent, CALLS, ENGINE, realEnv } from './programs'

/** The program itself with a model that a test has planned, or a stand-in that does without any model. */
export type Kind = 'real' | 'scripted'

export async function prepareTurns(kind: Kind, agent: Agent) {
  const isReal = kind === 'real'

  const folder = mkdtempSync(join(tmpdir(), 'model-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const log = join(folder, 'calls.jsonl')
  const model = makeModel(log)

  const agents = await testAgents(isReal ? [] : [agent], { gateway: model.serve })
  const env = isReal ? realEnv(agents) : agents.env

  const run = (prompt: string, options: Partial<AgentTurnOptions> = {}) => {
    const turn = agents.turn(prompt, { env, ...options })
    if (agent === 'codex') return runCodexTurn({ ...turn, plovin: { model: 'm1', token: 'gateway-key' } })
    return runAgentTurn({ agent: { engine: ENGINE[agent], reason: null }, ...turn })
  }

  /** The stand-in takes these steps by itself; the real agent takes them because the model says so. */
  const plan = (steps: TurnStep[]) => {
    if (!isReal) return agents.planTurn(/./, steps)
    for (const step of steps) {
      const calls = CALLS[agent]
      if ('say' in step) model.plan(/./, { text: step.say })
      if ('write' in step) {
        model.plan(/./, { call: calls.write(join(agents.cwd, step.write), step.content ?? '') })
      }
      if ('run' in step) model.plan(/./, { call: calls.command(step.run) })
    }
  }

  return {
    ...agents,
    env,
    model,
    run,
    plan,
    /** What the model was asked, request by request. */
    asked: () => readCalls(log),
  }
}
