// A turn of the planner or the verifier. Both only read, and answer with data.

import { AGENT_PRODUCT } from '../../../agents'
import { Failed, newFailure } from '../../../core/result'
import type { Tree } from '../../../git'
import { REVIEW_TURN } from '../../build'
import type { Drive } from '../../common/drive'
import { type Again, promptsOf } from '../../common/once-more'
import { type Answer, type Ask, askAgent, type ChosenAgent } from '../../common/turn'
import type { Stage09Memory } from '../memory'
import { tell, workOn } from '../store'

interface Role {
  purpose: 'validation-plan' | 'validation-verify'
  /** "Claude is planning the scenarios" */
  does: string
  /** "Claude Code didn’t finish the plan" */
  makes: string
}

export const PLANNER: Role = {
  purpose: 'validation-plan',
  does: 'is planning the scenarios',
  makes: 'plan',
}
export const VERIFIER: Role = {
  purpose: 'validation-verify',
  does: 'is checking the requirements',
  makes: 'requirement check',
}

interface Question {
  prompt: string
  protocol: string
}

const LONGEST_ACTIVITY = 240
const MINUTE_MS = 60_000

/** Throws when the agent doesn't come to an end. */
export async function ask(
  r: Stage09Memory,
  drive: Drive,
  tree: Tree,
  { purpose, does, makes }: Role,
  { prompt, protocol }: Question,
  again: Again | null = null,
): Promise<Answer> {
  const since = Date.now()
  let steps = 0
  const asked = (agent: ChosenAgent): Ask => ({
    ...REVIEW_TURN,
    ...{ purpose, ...promptsOf(prompt, again), integrations: null, writes: [] },
    appendSystemPrompt: protocol,
    timeoutMs: r.policy.timeoutMinutes * MINUTE_MS,
    activity: ({ name }) => `${name} ${does}…`,
    onBlock(block) {
      if (block.kind !== 'tool') return
      steps++
      tell(r, drive.run, `${AGENT_PRODUCT[agent.engine]} · ${block.summary}`)
      const minutes = Math.max(1, Math.round((Date.now() - since) / MINUTE_MS))
      const activity = `${agent.name} ${does} · step ${steps}, ${minutes} min · ${block.summary}`
      workOn(r, activity.slice(0, LONGEST_ACTIVITY))
    },
  })
  const answer = await askAgent(r, drive, tree, asked, again?.conversation)
  drive.signal.throwIfAborted()
  if (answer.ok) return answer
  const { engine, error, code, way, costUsd } = answer
  r.costUsd += costUsd
  const hint = code === 'timeout' ? ' — the testing time limit: raise it in Test settings, then re-run' : ''
  const message = `${AGENT_PRODUCT[engine]} didn’t finish the ${makes}: ${error || 'it stopped'}${hint}`
  throw new Failed(newFailure(code ?? 'error', message, way))
}
