// A turn of the planner or the verifier. Both only read, and answer with data.

import { AGENT_PRODUCT, type AgentTurnResult } from '../../../agents'
import { Failed, newFailure } from '../../../core/result'
import type { Tree } from '../../../git'
import { REVIEW_TURN } from '../../build'
import type { Drive } from '../../common/drive'
import { type Again, promptsOf } from '../../common/once-more'
import { type Ask, askAgent, type ChosenAgent } from '../../common/turn'
import type { Stage09Memory } from '../memory'
import type { PaidAnswer } from '../records'
import { log, tell, workOn } from '../store'
import { paidAnswer, questionOf } from './earlier-runs'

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
  /** What else the answer depends on. */
  about: unknown
}

const LONGEST_ACTIVITY = 240
const MINUTE_MS = 60_000

/** Once for the same question, also when the run is cut off. Throws when the agent doesn't come to an end. */
export async function ask(
  r: Stage09Memory,
  drive: Drive,
  tree: Tree,
  { purpose, does, makes }: Role,
  asked: Question,
  again: Again | null = null,
): Promise<PaidAnswer> {
  const { run } = drive
  const question = questionOf(asked, again)
  const paid = await paidAnswer(r.runs, run, question)
  if (paid) {
    const message = `The run before was cut off after its ${makes}, and nothing has changed since: it counts.`
    tell(r, run, message)
    const known = { ...paid, costUsd: 0 }
    log(r, run, known)
    return known
  }
  const { prompt, protocol } = asked
  const since = Date.now()
  let steps = 0
  const kept = ({ engine, model, sessionId, text, costUsd }: AgentTurnResult): PaidAnswer => ({
    ...{ type: 'answer', question, text, agent: engine, model, sessionId, costUsd },
  })
  const askOf = (agent: ChosenAgent): Ask => ({
    ...REVIEW_TURN,
    ...{ purpose, ...promptsOf(prompt, again), integrations: null, writes: [] },
    appendSystemPrompt: protocol,
    timeoutMs: r.policy.timeoutMinutes * MINUTE_MS,
    activity: ({ name }) => `${name} ${does}…`,
    onBlock(block) {
      if (block.kind !== 'tool') return
      steps++
      tell(r, run, `${AGENT_PRODUCT[agent.engine]} · ${block.summary}`)
      const minutes = Math.max(1, Math.round((Date.now() - since) / MINUTE_MS))
      const activity = `${agent.name} ${does} · step ${steps}, ${minutes} min · ${block.summary}`
      workOn(r, activity.slice(0, LONGEST_ACTIVITY))
    },
    onAnswer(answer) {
      if (answer.ok) log(r, run, kept(answer))
      else r.costUsd += answer.costUsd
    },
  })
  const answer = await askAgent(r, drive, tree, askOf, again?.conversation)
  drive.signal.throwIfAborted()
  if (answer.ok) return kept(answer)
  const { engine, error, code, way } = answer
  const hint = code === 'timeout' ? ' — the testing time limit: raise it in Test settings, then re-run' : ''
  const message = `${AGENT_PRODUCT[engine]} didn’t finish the ${makes}: ${error || 'it stopped'}${hint}`
  throw new Failed(newFailure(code ?? 'error', message, way))
}
