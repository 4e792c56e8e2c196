// Whose manner an agent works in: that of the teammate who has the run.

import { getRun } from '../../session'
import type { Teammate } from '../records'
import { crewOverview } from './client'

/** The persona is asked for before every turn of every stage. */
const FRESH_MS = 15_000

const teammateOfRun = new Map<string, { at: number; teammate: Teammate | null }>()

/** Null also when the service can't be asked: the turn goes on without a manner of its own. */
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
