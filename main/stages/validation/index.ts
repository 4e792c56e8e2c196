// What the rest of the main process may use of the validation.

import { ok } from '../../core/result'
import type { LatestValidation } from './records'
import { store } from './store'

/** What the last validation has walked. Null: it has no plan, or can't be read. */
export async function latestValidation(projectId: string): Promise<LatestValidation | null> {
  const found = await store.use(projectId, ({ plan, scenarios, locale }) => {
    if (!plan) return ok(null)
    const passed = scenarios.filter(({ status }) => status === 'passed' || status === 'flaky').length
    const signedIn = plan.signIn ? plan.scenarios.filter(({ as }) => as === 'user').map(({ key }) => key) : []
    return ok({ scenarios, passed, locale, signedIn })
  })
  return found.ok ? found.data : null
}
