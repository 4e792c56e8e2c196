// Whether the deployment disturbs the version that is live: both use the same database.

import { restartsAhead } from '../../../deploy/host/restarts'
import type { StepContext } from '../../../deploy/steps/records'
import { namesText } from '../view/words'
import { type Checked, row } from './rows'

export async function checkShared(context: StepContext): Promise<Checked> {
  const { plan, liveVersion, host } = context
  if (!plan.compose || !liveVersion || !host) return { rows: [] }
  // A failure to find out counts as no restarts: the warning is left out, and the deployment isn't
  // held up.
  const services = await restartsAhead(context).catch(() => [])
  if (!services.length) return { rows: [] }
  const restart = services.length > 1 ? 'restart' : 'restarts'
  const detail = `${namesText(services)} ${restart} with the changed variables: until the new version answers, visitors of ${liveVersion} may see errors`
  // The key puts the row among those of the variables, while the last argument replaces their
  // usual label.
  return { rows: [row('variables', 'warn', detail, 'Shared services')] }
}
