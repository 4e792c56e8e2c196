// What a stage was asked for and hasn't done yet.

import { failureInWords } from '../../pipeline'
import { keptFile } from './kept'
import type { StageRecord, Step } from './record'

interface KeptStep extends Step {
  iteration: number
}

type WithStep = StageRecord & { step?: Step | null }

const fileOf = (r: StageRecord) => keptFile<KeptStep>('steps', r)

export function keepStep(r: WithStep): void {
  if (r.step) fileOf(r).write({ ...r.step, iteration: r.project.iteration })
}

export function dropStep(r: WithStep): void {
  r.step = null
  fileOf(r).remove()
}

export function readStep(r: StageRecord): KeptStep | null {
  const kept = fileOf(r).read()
  return typeof kept?.error === 'string' ? { ...kept, error: failureInWords(kept.error) } : kept
}
