// Tests the connection of tools that were unreachable when they were last checked, before a deployment relies on them.

import { testConnection } from '../../../integrations'
import type { Job } from '../../common/work'
import type { Stage08Memory } from '../memory'
import { isEarly } from '../record/deployments'
import { reliesOn } from '../record/tools'

export async function recheckTools(record: Stage08Memory, { say, signal }: Job): Promise<void> {
  // The services refuse a new run while a tool of its stage is unreachable. The preview of a merged phase borrows a run that there is.
  if (isEarly(record)) return
  const unreachable = record.integrations.filter(
    // A deployment can do without Playwright: its smoke test then only skips the look at the page.
    ({ toolId, status }) => status === 'unreachable' && toolId !== 'playwright' && reliesOn(record, toolId),
  )
  for (const { toolId, name } of unreachable) {
    say(`Checking ${name} again…`)
    const tested = await testConnection(toolId)
    signal.throwIfAborted()
    if (!tested.ok) throw new Error(`Couldn’t check ${name} again: ${tested.error.message}`)
    if (!tested.data.ok) {
      throw new Error(`${name} is still unreachable: ${tested.data.message} Fix it, then retry.`)
    }
  }
}
