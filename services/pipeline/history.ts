// What hangs on a stage by its number. When a pipeline changes between two iterations, a stage may get another number, or
// be gone: its runs and files stay its own.

import type { Tx } from '../storage/records'
import type { StageMove } from './rules/change-plan'

const BY_STAGE = [
  'runs',
  'artifacts',
  'approvals',
  'assignments',
  'agent_turns',
  'interventions',
  'stage_activity',
] as const

/** Higher than any stage's number: nothing is in the way of anything while all move. */
const ASIDE = 1_000_000

export async function moveHistory(tx: Tx, projectId: string, moves: readonly StageMove[]): Promise<void> {
  if (!moves.length) return
  const gone = moves.filter(({ to }) => to === null)
  const places = gone.length ? await numbersForDropped(tx, projectId, gone.length) : []
  const targets = moves.map(({ from, to }) => ({ from, to: to ?? places.pop()! }))
  for (const table of BY_STAGE) {
    const move = (from: number, to: number) =>
      tx
        .updateTable(table)
        .set({ stage_number: to })
        .where('project_id', '=', projectId)
        .where('stage_number', '=', from)
        .execute()
    for (const { from } of targets) await move(from, ASIDE + from)
    for (const { from, to } of targets) await move(ASIDE + from, to)
  }
  await moveEstimates(tx, projectId, targets)
}

async function moveEstimates(tx: Tx, projectId: string, moves: readonly { from: number; to: number }[]) {
  const row = await tx
    .selectFrom('estimates')
    .selectAll()
    .where('project_id', '=', projectId)
    .executeTakeFirst()
  if (!row) return
  const moved = (number: number) => moves.find(({ from }) => from === number)?.to ?? number
  const stages: { stageNumber: number; hours: number }[] = JSON.parse(row.stages)
  const expected = stages.map(({ stageNumber, hours }) => ({ stageNumber: moved(stageNumber), hours }))
  await tx
    .updateTable('estimates')
    .set({ source_stage: moved(row.source_stage), stages: JSON.stringify(expected) })
    .where('project_id', '=', projectId)
    .execute()
}

/** Each stage that is gone has a number below zero, and shares it with no other one. */
async function numbersForDropped(tx: Tx, projectId: string, count: number): Promise<number[]> {
  let lowest = 0
  for (const table of BY_STAGE) {
    const row = await tx
      .selectFrom(table)
      .select(({ fn }) => fn.min('stage_number').as('lowest'))
      .where('project_id', '=', projectId)
      .executeTakeFirst()
    lowest = Math.min(lowest, Number(row?.lowest ?? 0))
  }
  return Array.from({ length: count }, (_, index) => lowest - 1 - index)
}

/** As clients see it: 0 for a stage that is gone. */
export const shownStage = (number: number): number => Math.max(0, number)
