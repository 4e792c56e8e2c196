// What the newest run's log tells becomes the record. The driver only writes events: what it does is seen at once by the same way
// that it is read again after a restart.

import { AGENT_PRODUCT } from '../../../agents'
import type { AgentEngine } from '../../../core/bridge/agent-labels'
import { eventOf, type LogLine } from '../../common/log'
import { newestRun } from '../../common/record'
import type { Stage09Memory } from '../memory'
import { queued } from '../plan/scenarios'
import type { LoggedEvent } from '../records'
import { hostOf } from './target'

type Handlers = {
  [Type in LoggedEvent['type']]?: (r: Stage09Memory, event: Extract<LoggedEvent, { type: Type }>) => void
}

const HANDLERS: Handlers = {
  target(r, { url, version, deploymentId }) {
    r.tested = { url, host: hostOf(url), version, deploymentId: deploymentId ?? null }
    // Where it was is better than nowhere.
    if (!r.target.url) r.target = r.tested
  },
  policy(r, { override }) {
    r.override = override
  },
  commit(r, { sha, branch }) {
    r.commit = { sha, branch }
  },
  answer: spend,
  plan(r, { plan, product, reusedFrom, locale, ...asked }) {
    r.plan = plan
    r.product = product
    r.planFrom = reusedFrom ?? null
    r.locale = locale ?? plan.locale ?? null
    r.scenarios = queued(plan)
    spend(r, asked)
  },
  sign_in(r, { ok, error }) {
    r.accountError = ok ? null : error
  },
  scenario(r, { type, ts, ...result }) {
    const row = r.scenarios.find(({ key }) => key === result.key)
    if (row) Object.assign(row, result)
  },
  verify(r, { summary, requirements, ...asked }) {
    r.summary = summary
    r.requirements = requirements
    spend(r, asked)
  },
}

function spend(
  r: Stage09Memory,
  { agent, model, costUsd }: { agent: string | null; model: string | null; costUsd?: number },
): void {
  if (agent && Object.hasOwn(AGENT_PRODUCT, agent)) r.agent = agent as AgentEngine
  r.model = model ?? r.model
  r.costUsd += costUsd || 0
}

/** Nothing is known of the newest run yet. */
export const ofNoRun = () => ({
  tested: null,
  plan: null,
  scenarios: [],
  requirements: [],
  summary: null,
  product: null,
  planFrom: null,
  commit: null,
  costUsd: 0,
  override: null,
})

export function fold(r: Stage09Memory, line: LogLine): void {
  if (line.run !== newestRun(r)?.number) return
  const event = eventOf(line) as LoggedEvent | null
  if (!event) return
  const handler = HANDLERS[event.type] as ((r: Stage09Memory, event: LoggedEvent) => void) | undefined
  handler?.(r, { ...event, ts: line.at })
}
