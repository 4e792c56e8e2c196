// Finds the AI teammate for whom a run goes on: its agent works in that teammate's manner.

import { getRun } from '../../session'
import type { Teammate } from '../records'
import { crewOverview } from './client'

/** So long an answer counts, in milliseconds: every turn of every stage asks. */
const FRESH_MS = 15_000

/** The last answers, by the runs' ids. */
const teammateOfRun = new Map<string, { at: number; teammate: Teammate | null }>()

/** Null: the run is nobody's, or the service can't be asked. Then the agent works without a manner of its own. */
export async function teammateForRun(runId: string | null): Promise<Teammate | null> {
  if (!runId) return null
  const cached = teammateOfRun.get(runId)
  if (cached && Date.now() - cached.at < FRESH_MS) return cached.teammate
  const teammate = await findTeammate(runId).catch(() => null)
  teammateOfRun.set(runId, { at: Date.now(), teammate })
  return teammate
}

async function findTeammate(runId: string): Promise<Teammate | null> {
  const run = await getRun(runId)
  if (!run.ok || !run.data.teammateId) return null
  const { teammateId } = run.data
  const team = await crewOverview()
  return (team.ok && team.data.teammates.find(({ id }) => id === teammateId)) || null
}
