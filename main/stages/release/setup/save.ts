// Saves what the dialog of the production setup sends, and has the record know it at once.

import { ok, type Result } from '../../../core/result'
import type { Stage10Memory } from '../memory'
import { placeConfig } from '../record/load'
import type { ProductionSetupInput } from '../records'
import { writeSetup } from './store'

export async function saveSetup(r: Stage10Memory, input: ProductionSetupInput): Promise<Result<null>> {
  const before = r.config?.hostname
  const saved = await writeSetup(r.project.id, input, r.testSetup)
  if (!saved.ok) return saved
  r.setup = saved.data
  r.setupProblem = null
  placeConfig(r)
  if (r.config?.hostname !== before) {
    // What was found out about another address says nothing about this one.
    const { cloudflare_token_valid: _account, dns_tunnel_ready: _way, ...local } = r.local
    r.local = local
  }
  return ok(null)
}
