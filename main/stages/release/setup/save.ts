// Saves what the dialog of the production setup sends, and has the record know it at once.

import { ok, type Result } from '../../../core/result'
import type { Stage10Memory } from '../memory'
import { placeConfig } from '../record/load'
import { writeSetup } from './store'

export async function saveSetup(r: Stage10Memory, input: unknown): Promise<Result<null>> {
  const saved = await writeSetup(r.project.id, input, r.testSetup)
  if (!saved.ok) return saved
  Object.assign(r, { setup: saved.data, setupProblem: null })
  placeConfig(r)
  return ok(null)
}
