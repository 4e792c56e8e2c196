// Runs, files and other rows refer to a stage by its number. When a pipeline changes between two iterations, a stage
// may get another number or be dropped: its rows move along, so that they never count as another stage's.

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

/** Higher than any stage's number. Rows move there first, so that two stages can change places. */
const ASIDE = 1_000_000

export async function moveHistory(tx: Tx, projectId: string, moves: readonly StageMove[]): Promise<void> {
  if (!moves.length) return
  const droppedCount = moves.filter(({ to }) => to === null).length
  const numbers = droppedCount ? await numbersForDropped(tx, projectId, droppedCount) : []
  const targets = moves.map(({ from, to }) => ({ from, to: to ?? numbers.pop()! }))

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

/** The hours that are expected for each stage lie together in one row, as JSON. */
async function moveEstimates(tx: Tx, projectId: string, moves: readonly { from: number; to: number }[]) {
  const row = await tx
    .selectFrom('estimates')
    .selectAll()
    .where('project_id', '=', projectId)
    .executeTakeFirst()
  if (!row) return
  const newNumber = (number: number) => moves.find(({ from }) => from === number)?.to ?? number
  const stages: { stageNumber: number; hours: number }[] = JSON.parse(row.stages)
  const movedStages = stages.map(({ stageNumber, hours }) => ({ stageNumber: newNumber(stageNumber), hours }))
  await tx
    .updateTable('estimates')
    .set({ source_stage: newNumber(row.source_stage), stages: JSON.stringify(movedStages) })
    .where('project_id', '=', projectId)
    .execute()
}

/** Finds free numbers for dropped stages. Each has one below zero, and shares it with no other. */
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

/** The number that clients see: 0 for a stage that was dropped. */
export const shownStage = (number: number): number => Math.max(0, number)
