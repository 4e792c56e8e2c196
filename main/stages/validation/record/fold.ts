// Turns the events of the newest run's log into the record. The validation itself only writes events: they change the record at
// once, in the same way as when the log is read again after a restart.

import { AGENT_PRODUCT } from '../../../agents'
import type { AgentEngine } from '../../../core/bridge/agent-labels'
import { eventOf, type LogLine } from '../../common/log'
import { newestRun } from '../../common/record'
import type { Stage09Memory } from '../memory'
import { queuedResults } from '../plan/scenarios'
import type { LoggedEvent } from '../records'
import { hostOf } from './target'

type Handlers = {
  [Type in LoggedEvent['type']]?: (record: Stage09Memory, event: Extract<LoggedEvent, { type: Type }>) => void
}

const HANDLERS: Handlers = {
  target(record, { url, version, deploymentId }) {
    record.tested = { url, host: hostOf(url), version, deploymentId: deploymentId ?? null }
    // When the test environment can't be asked, its address of that time is better than none.
    if (!record.target.url) record.target = record.tested
  },
  policy(record, { override }) {
    record.override = override
  },
  commit(record, { sha, branch }) {
    record.commit = { sha, branch }
  },
  answer(record, { costUsd, ...agentFields }) {
    record.costUsd += costUsd
    noteAgent(record, agentFields)
  },
  plan(record, { plan, product, reusedFrom, locale, ...agentFields }) {
    record.plan = plan
    record.product = product
    record.planFrom = reusedFrom ?? null
    record.locale = locale ?? plan.locale ?? null
    record.scenarios = queuedResults(plan)
    noteAgent(record, agentFields)
  },
  sign_in(record, { ok, error }) {
    record.accountError = ok ? null : error
  },
  scenario(record, { type, ts, ...result }) {
    const row = record.scenarios.find(({ key }) => key === result.key)
    if (row) Object.assign(row, result)
  },
  verify(record, { summary, requirements, ...agentFields }) {
    record.summary = summary
    record.requirements = requirements
    noteAgent(record, agentFields)
  },
}

/** Notes which agent has worked last. */
function noteAgent(
  record: Stage09Memory,
  { agent, model }: { agent: string | null; model: string | null },
): void {
  if (agent && Object.hasOwn(AGENT_PRODUCT, agent)) record.agent = agent as AgentEngine
  record.model = model ?? record.model
}

/** The fields that belong to the newest run, as long as nothing is known of it. */
export const emptyRunFields = () => ({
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
  accountError: null,
})

export function fold(record: Stage09Memory, line: LogLine): void {
  if (line.run !== newestRun(record)?.number) return
  const event = eventOf(line) as LoggedEvent | null
  if (!event) return
  const handler = HANDLERS[event.type] as ((record: Stage09Memory, event: LoggedEvent) => void) | undefined
  handler?.(record, { ...event, ts: line.at })
}
