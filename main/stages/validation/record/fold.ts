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
  [Type in LoggedEvent['type']]?: (record: Stage09Memory, event: Extract<LoggedEvent, { type: Type }>) => void
}

const HANDLERS: Handlers = {
  target(record, { url, version, deploymentId }) {
    record.tested = { url, host: hostOf(url), version, deploymentId: deploymentId ?? null }
    // Where it was is better than nowhere.
    if (!record.target.url) record.target = record.tested
  },
  policy(record, { override }) {
    record.override = override
  },
  commit(record, { sha, branch }) {
    record.commit = { sha, branch }
  },
  answer: spend,
  plan(record, { plan, product, reusedFrom, locale, ...asked }) {
    record.plan = plan
    record.product = product
    record.planFrom = reusedFrom ?? null
    record.locale = locale ?? plan.locale ?? null
    record.scenarios = queued(plan)
    spend(record, asked)
  },
  sign_in(record, { ok, error }) {
    record.accountError = ok ? null : error
  },
  scenario(record, { type, ts, ...result }) {
    const row = record.scenarios.find(({ key }) => key === result.key)
    if (row) Object.assign(row, result)
  },
  verify(record, { summary, requirements, ...asked }) {
    record.summary = summary
    record.requirements = requirements
    spend(record, asked)
  },
}

function spend(
  record: Stage09Memory,
  { agent, model, costUsd }: { agent: string | null; model: string | null; costUsd?: number },
): void {
  if (agent && Object.hasOwn(AGENT_PRODUCT, agent)) record.agent = agent as AgentEngine
  record.model = model ?? record.model
  record.costUsd += costUsd || 0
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

export function fold(record: Stage09Memory, line: LogLine): void {
  if (line.run !== newestRun(record)?.number) return
  const event = eventOf(line) as LoggedEvent | null
  if (!event) return
  const handler = HANDLERS[event.type] as ((record: Stage09Memory, event: LoggedEvent) => void) | undefined
  handler?.(record, { ...event, ts: line.at })
}
