// A project's metrics: how its agents did in a period, and what each stage took against what had been expected.

import type { AgentMetrics, DeliveryStage, MetricsPeriod } from '../../../main/pipeline/records'
import type { House } from '../../house'
import type { ProjectState } from '../../pipeline/rules/project-state'
import type { Db } from '../../storage/records'
import { agentsOf, inSpan, kpisOf, ofAgent, type Recorded, runsOf, stagesOf } from './figures'
import { type Window, windowOf } from './window'

/** What an hour of a person's work is taken to cost, to compare it with agents. */
const HOURLY_RATE_USD = 65

/** `recorded` is what the figures were computed from. */
export type Figures = Omit<AgentMetrics, 'delivery' | 'reports'> & { recorded: Recorded }

/** The figures of a project in a period. `agent` null: of all agents together. */
export async function figuresOf(
  house: House,
  project: ProjectState,
  period: MetricsPeriod,
  agent: string | null,
): Promise<Figures> {
  const window = windowOf(period, house.now())
  const allRecorded = await recordedIn(house.db, project.id, window)
  const agentRecorded = ofAgent(allRecorded, agent)
  const recorded = inSpan(agentRecorded, window)
  const teammates = await house.db
    .selectFrom('teammates')
    .select(['id', 'name', 'role_title'])
    .where('workspace_id', '=', project.workspace_id)
    .execute()

  const availableAgents = agentsOf(inSpan(allRecorded, window), teammates)
  return {
    projectId: project.id,
    period,
    agent,
    from: window.from,
    to: window.to,
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    kpis: kpisOf(agentRecorded, window),
    runs: runsOf(recorded, window),
    stages: stagesOf(recorded, project.stages),
    agents: agentsOf(recorded, teammates),
    availableAgents: availableAgents.map(({ agent, name }) => ({ agent, name })),
    recorded,
  }
}

/** Reads what was recorded in the window and the one before it. */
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

/**
 * What the stages have taken in this iteration, next to what was expected. A stage is listed as soon as there is an
 * estimate for it, or somebody has worked on it.
 */
export async function deliveryOf(db: Db, project: ProjectState): Promise<AgentMetrics['delivery']> {
  const estimates = await db
    .selectFrom('estimates')
    .selectAll()
    .where('project_id', '=', project.id)
    .where('iteration', '=', project.iteration)
    .executeTakeFirst()
  const expectedStages: { stageNumber: number; hours: number }[] = estimates
    ? JSON.parse(estimates.stages)
    : []
  const agentWork = await db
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
  const humanWork = await db
    .selectFrom('stage_activity')
    .selectAll()
    .where('project_id', '=', project.id)
    .where('iteration', '=', project.iteration)
    .execute()

  const stages = project.stages.map((stage): DeliveryStage => {
    const estimate = expectedStages.find(({ stageNumber }) => stageNumber === stage.number)
    const agents = agentWork.find(row => row.stage_number === stage.number)
    const people = humanWork.find(row => row.stage_number === stage.number)
    // A stage whose result comes from an earlier iteration takes no work in this one.
    const isCarriedOver = stage.carried_from !== null
    return {
      stageNumber: stage.number,
      name: stage.name,
      estimateHours: isCarriedOver ? null : (estimate?.hours ?? null),
      agentHours: (agents?.ms ?? 0) / 3_600_000,
      humanHours: (people?.active_seconds ?? 0) / 3600,
      agentCostUsd: agents?.cost ?? 0,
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
