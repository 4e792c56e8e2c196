// What the rest of the main process may use of the validation.

import { ok } from '../../core/result'
import { registerStage } from '../../pipeline'
import { stage09 } from './operations'
import { userScenarios } from './plan/scenarios'
import type { LatestValidation } from './records'
import { store } from './store'

export { ValidationBrowser } from './browser/browser'

/** Once, at start-up. */
export const registerValidation = (): void => registerStage('validation', stage09)

/** What the last validation has walked. Null: it has no plan, or can't be read. */
export async function latestValidation(projectId: string): Promise<LatestValidation | null> {
  const found = await store.use(projectId, ({ plan, scenarios, locale }) => {
    if (!plan) return ok(null)
    const passed = scenarios.filter(({ status }) => status === 'passed' || status === 'flaky').length
    return ok({ scenarios, passed, locale, signedIn: userScenarios(plan) })
  })
  return found.ok ? found.data : null
}
