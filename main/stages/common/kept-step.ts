// Keeps on disk what the user has asked a stage's agent for, until it is done.

import { keptFile } from './kept'
import type { StageRecord, Step } from './record'

interface KeptStep extends Step {
  /** The project's iteration in which the step was asked for. In the next one it counts no more. */
  iteration: number
}

type WithStep = StageRecord & { step?: Step | null }

const fileOf = (record: StageRecord) => keptFile<KeptStep>('steps', record)

export function keepStep(record: WithStep): void {
  if (record.step) fileOf(record).write({ ...record.step, iteration: record.project.iteration })
}

export function dropStep(record: WithStep): void {
  record.step = null
  fileOf(record).remove()
}

export const readStep = (record: StageRecord): KeptStep | null => fileOf(record).read()
