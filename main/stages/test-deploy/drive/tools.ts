// Tools that haven't answered some time ago may do so again: they are asked before a deployment relies on them.

import { testConnection } from '../../../integrations'
import type { Job } from '../../common/work'
import type { Stage08Memory } from '../memory'
import { isEarly } from '../record/deployments'
import { routeTools } from '../record/tools'

export async function recheckTools(record: Stage08Memory, { say, signal }: Job): Promise<void> {
  if (isEarly(record)) return
  const away = record.integrations.filter(
    // A missing browser only leaves out the look at the page.
    ({ toolId, status }) =>
      status === 'unreachable' && toolId !== 'playwright' && routeTools(record).includes(toolId),
  )
  for (const { toolId, name } of away) {
    say(`Checking ${name} again…`)
    const tested = await testConnection(toolId)
    signal.throwIfAborted()
    if (!tested.ok) throw new Error(`Couldn’t check ${name} again: ${tested.error.message}`)
    if (!tested.data.ok) {
      throw new Error(`${name} is still unreachable: ${tested.data.message} Fix it, then retry.`)
    }
  }
}
