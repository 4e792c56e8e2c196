// A project's metrics: how its agents did in a period, and what each stage took against what had been expected.

import type { AgentMetrics, DeliveryStage, MetricsPeriod } from '../../../main/pipeline/records'
import type { House } from '../../house'
import type { ProjectState } from '../../pipeline/rules/project-state'
import type { Db } from '../../storage/records'
import { agentsOf, inSpan, kpisOf, ofAgent, type Recorded, runsOf, stagesOf } from './figures'
import { type Window, windowOf } from './window'

const HOURLY_RATE_USD = 65

export type Figures = Omit<AgentMetrics, 'delivery' | 'reports'> & { recorded: Recorded }

export async function figuresOf(
  house: House,
  project: ProjectState,
  period: MetricsPeriod,
  agent: string | null,
): Promise<Figures> {
  const window = windowOf(period, house.now())
  const all = await recordedIn(house.db, project.id, window)
  const own = ofAgent(all, agent)
  const recorded = inSpan(own, window)
  const teammates = await house.db
    .selectFrom('teammates')
    .select(['id', 'name', 'role_title'])
    .where('workspace_id', '=', project.workspace_id)
    .execute()
  return {
    projectId: project.id,
    period,
    agent,
    from: window.from,
    to: window.to,
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    kpis: kpisOf(own, window),
    runs: runsOf(recorded, window),
    stages: stagesOf(recorded, project.stages),
    agents: agentsOf(recorded, teammates),
    availableAgents: agentsOf(inSpan(all, window), teammates).map(each => ({
      agent: each.agent,
      name: each.name,
    })),
    recorded,
  }
}

async function recordedIn(db: Db, projectId: string, window: Window): Promise<Recorded> {
  const since = window.previous.from
  return {
    turns: await db
      .selectFrom('agent_turns')
      .select(['run_id', 'stage_number', 'agent', 'model', 'task_id', 'finished_at', 'duration_ms'])
      .select(['status', 'error', 'tokens', 'cost_usd'])
      .where('project_id', '=', projectId)
      .where('finished_at', '>=', since)
      .orderBy('finished_at')
      .execute(),
    interventions: await db
      .selectFrom('interventions')
      .selectAll()
      .where('project_id', '=', projectId)
      .where('at', '>=', since)
      .orderBy('at')
      .execute(),
    runs: await db
      .selectFrom('runs')
      .select(['id', 'stage_number', 'status', 'finished_at'])
      .where('project_id', '=', projectId)
      .where('status', 'in', ['done', 'failed'])
      .where('finished_at', '>=', since)
      .$narrowType<{ status: 'done' | 'failed'; finished_at: string }>()
      .execute(),
  }
}

/** For this iteration, like the estimates. A stage is listed once something was expected of it or done for it. */
export async function deliveryOf(db: Db, project: ProjectState): Promise<AgentMetrics['delivery']> {
  const estimates = await db
    .selectFrom('estimates')
    .selectAll()
    .where('project_id', '=', project.id)
    .where('iteration', '=', project.iteration)
    .executeTakeFirst()
  const expected: { stageNumber: number; hours: number }[] = estimates ? JSON.parse(estimates.stages) : []
  const agents = await db
    .selectFrom('agent_turns')
    .innerJoin('runs', 'runs.id', 'agent_turns.run_id')
    .select(['agent_turns.stage_number'])
    .select(turns => [
      turns.fn.sum<number>('agent_turns.duration_ms').as('ms'),
      turns.fn.sum<number | null>('cost_usd').as('cost'),
    ])
    .where('agent_turns.project_id', '=', project.id)
    .where('runs.iteration', '=', project.iteration)
    .groupBy('agent_turns.stage_number')
    .execute()
  const people = await db
    .selectFrom('stage_activity')
    .selectAll()
    .where('project_id', '=', project.id)
    .where('iteration', '=', project.iteration)
    .execute()
  const stages = project.stages.map((stage): DeliveryStage => {
    const agent = agents.find(row => row.stage_number === stage.number)
    return {
      stageNumber: stage.number,
      name: stage.name,
      // What was carried over takes nothing now.
      estimateHours:
        stage.carried_from === null
          ? (expected.find(each => each.stageNumber === stage.number)?.hours ?? null)
          : null,
      agentHours: (agent?.ms ?? 0) / 3_600_000,
      humanHours: (people.find(row => row.stage_number === stage.number)?.active_seconds ?? 0) / 3600,
      agentCostUsd: agent?.cost ?? 0,
      completed: stage.status === 'done',
    }
  })
  return {
    hourlyRateUsd: HOURLY_RATE_USD,
    iteration: project.kind === 'loop' ? project.iteration : null,
    source: estimates ? { stageNumber: estimates.source_stage } : null,
    stages: stages.filter(stage => stage.estimateHours !== null || stage.agentHours || stage.humanHours),
  }
}
