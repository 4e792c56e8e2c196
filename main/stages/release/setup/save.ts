// Saves what the dialog of the production setup sends, and puts it into the record at once.

import { ok, type Result } from '../../../core/result'
import type { Stage10Memory } from '../memory'
import { placeConfig } from '../record/load'
import type { ProductionSetupInput } from '../records'
import { writeSetup } from './store'

export async function saveSetup(record: Stage10Memory, input: ProductionSetupInput): Promise<Result<null>> {
  const earlierHostname = record.config?.hostname
  const saved = await writeSetup(record.project.id, input, record.testSetup)
  if (!saved.ok) return saved
  record.setup = saved.data
  record.setupProblem = null
  placeConfig(record)
  if (record.config?.hostname !== earlierHostname) {
    // These two checks were about the earlier address.
    const { cloudflare_token_valid: _account, dns_tunnel_ready: _way, ...local } = record.local
    record.local = local
  }
  return ok(null)
}
