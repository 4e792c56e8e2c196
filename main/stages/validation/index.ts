// The validation stage, as the rest of the main process may use it.

import { ok } from '../../core/result'
import { registerStage } from '../../pipeline'
import { stage09 } from './operations'
import { userScenarios } from './plan/scenarios'
import type { LatestValidation } from './records'
import { store } from './store'

export { ValidationBrowser } from './browser/browser'

/** Called once, when the application starts. */
export const registerValidation = (): void => registerStage('validation', stage09)

/** The scenarios of the last validation, and how many have passed. Null: it has no plan, or can't be read. */
export async function latestValidation(projectId: string): Promise<LatestValidation | null> {
  const latest = await store.use(projectId, ({ plan, scenarios, locale }) => {
    if (!plan) return ok(null)
    const passed = scenarios.filter(({ status }) => status === 'passed' || status === 'flaky').length
    return ok({ scenarios, passed, locale, signedIn: userScenarios(plan) })
  })
  return latest.ok ? latest.data : null
}
