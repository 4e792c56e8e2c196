// What a stage was asked for and hasn't done yet.

import { failureInWords } from '../../pipeline'
import { keptFile } from './kept'
import type { StageRecord, Step } from './record'

interface KeptStep extends Step {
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

export function readStep(record: StageRecord): KeptStep | null {
  const kept = fileOf(record).read()
  return typeof kept?.error === 'string' ? { ...kept, error: failureInWords(kept.error) } : kept
}
