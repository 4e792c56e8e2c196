// Saves what the dialog of the production setup sends, and has the record know it at once.

import { ok, type Result } from '../../../core/result'
import type { Stage10Memory } from '../memory'
import { placeConfig } from '../record/load'
import type { ProductionSetupInput } from '../records'
import { writeSetup } from './store'

export async function saveSetup(record: Stage10Memory, input: ProductionSetupInput): Promise<Result<null>> {
  const before = record.config?.hostname
  const saved = await writeSetup(record.project.id, input, record.testSetup)
  if (!saved.ok) return saved
  record.setup = saved.data
  record.setupProblem = null
  placeConfig(record)
  if (record.config?.hostname !== before) {
    // What was found out about another address says nothing about this one.
    const { cloudflare_token_valid: _account, dns_tunnel_ready: _way, ...local } = record.localChecks
    record.localChecks = local
  }
  return ok(null)
}
