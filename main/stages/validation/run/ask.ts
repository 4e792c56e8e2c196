// Asks one of the two agents of a validation: the planner or the verifier. Both only read the code, and answer with JSON.

import { AGENT_PRODUCT } from '../../../agents'
import { Failed, newFailure } from '../../../core/result'
import type { Tree } from '../../../git'
import { REVIEW_TURN } from '../../build'
import type { Drive } from '../../common/drive'
import { promptsOf, type SecondAttempt } from '../../common/once-more'
import { type Answer, type Ask, askAgent, type ChosenAgent } from '../../common/turn'
import type { Stage09Memory } from '../memory'
import { log, tell, workOn } from '../store'

interface Role {
  purpose: 'validation-plan' | 'validation-verify'
  /** What the agent does, behind its name: "Claude is planning the scenarios" */
  activity: string
  /** What it makes, for messages: "Claude Code didn’t finish the plan" */
  result: string
}

export const PLANNER: Role = {
  purpose: 'validation-plan',
  activity: 'is planning the scenarios',
  result: 'plan',
}
export const VERIFIER: Role = {
  purpose: 'validation-verify',
  activity: 'is checking the requirements',
  result: 'requirement check',
}

interface Question {
  prompt: string
  protocol: string
  /** What the answer depends on besides the prompt. If it is the same, an answer that was paid for before is used again. */
  about?: unknown
  /** The code that the answer is about. Without it, that is what the folder has, with all that this stage commits there. */
  version?: string | null
}

const LONGEST_ACTIVITY = 240
const MINUTE_MS = 60_000

/** Throws when the agent doesn't finish. `again` is set when it is asked once more because its answer couldn't be read. */
export async function ask(
  record: Stage09Memory,
  drive: Drive,
  tree: Tree,
  { purpose, activity: does, result: makes }: Role,
  question: Question,
  again: SecondAttempt | null = null,
): Promise<Answer> {
  const { run } = drive
  const { prompt, protocol, version } = question
  const since = Date.now()
  let steps = 0
  const askOf = (agent: ChosenAgent): Ask => ({
    ...REVIEW_TURN,
    purpose,
    ...promptsOf(prompt, again),
    // No integrations, and no files to change: the agent only reads.
    integrations: null,
    writes: [],
    question,
    ...(version && { head: version }),
    appendSystemPrompt: protocol,
    timeoutMs: record.policy.timeoutMinutes * MINUTE_MS,
    activity: ({ name }) => `${name} ${does}…`,
    onBlock(block) {
      if (block.kind !== 'tool') return
      steps++
      tell(record, run, `${AGENT_PRODUCT[agent.engine]} · ${block.summary}`)
      const minutes = Math.max(1, Math.round((Date.now() - since) / MINUTE_MS))
      const activity = `${agent.name} ${does} · step ${steps}, ${minutes} min · ${block.summary}`
      workOn(record, activity.slice(0, LONGEST_ACTIVITY))
    },
  })

  const answer = await askAgent(record, drive, tree, askOf, again?.conversation)
  drive.signal.throwIfAborted()
  const { ok, engine, model, costUsd, error, code, way } = answer
  log(record, run, { type: 'answer', agent: engine, model, costUsd })
  if (ok) return answer

  const hint = code === 'timeout' ? ' — the testing time limit: raise it in Test settings, then re-run' : ''
  const message = `${AGENT_PRODUCT[engine]} didn’t finish the ${makes}: ${error || 'it stopped'}${hint}`
  throw new Failed(newFailure(code ?? 'error', message, way))
}
