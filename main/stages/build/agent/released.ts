// Whether people use the product already. Their data then has to stay as it is.

import { listIterations } from '../../../session'
import type { Project } from '../../../session/records'
import { planIteration } from '../plan/prompts'

/**
 * Whether any iteration was released: the first ones may have been closed without it. When the service can't be asked, it
 * counts as released from the second one on.
 */
export async function isReleased(project: Project): Promise<boolean> {
  const iterations = await listIterations(project.id)
  if (!iterations.ok) return planIteration(project) !== null
  return iterations.data.some(({ shippedAt }) => shippedAt !== null)
}
