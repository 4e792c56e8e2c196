// The testing settings of a project on this computer, and what a run makes of them.

import { handle } from '../../../core/bridge/handlers'
import { type StartOptions, TestingChannels } from '../../../core/bridge/testing'
import {
  DEFAULT_TESTING_POLICY,
  parseTestingOverrides,
  resolveTestingPolicy,
  sanitizeTestingOverrides,
  type TestingOverrides,
  type TestingPolicy,
  type TestingPolicyState,
} from '../../../core/bridge/testing-policy'
import { config } from '../../../core/config'
import { fail, ok, type Result } from '../../../core/result'
import { settingsFile } from '../../../core/settings-file'

/** What people have changed in a project's testing settings, by the project's id. */
const file = settingsFile<Record<string, unknown>>('testing.json')

const projectOverrides = (projectId: string): TestingOverrides =>
  sanitizeTestingOverrides(file.read()[projectId])

/**
 * The settings that apply. `run` has those of one run: they go before the project's, and these before the application's. `projectId` is
 * null until it is known.
 */
export const testingPolicy = (projectId: string | null, run: TestingOverrides | null = null): TestingPolicy =>
  resolveTestingPolicy({
    run,
    project: projectId ? projectOverrides(projectId) : null,
    appTimeoutMinutes: config().testTimeoutMinutes,
  })

/** The settings that somebody has chosen for one run alone. Null: they chose none. */
export function runOverride(options: StartOptions | null | undefined): Result<TestingOverrides | null> {
  const overrides = parseTestingOverrides(options?.testing)
  const isEmpty = overrides.ok && !Object.keys(overrides.data).length
  return isEmpty ? ok(null) : overrides
}

/** Called once, at start-up. */
export function registerTestingHandlers(): void {
  handle(TestingChannels.policy, (_, projectId) => withProjectId(projectId, policyState))
  handle(TestingChannels.savePolicy, (_, projectId, overrides) =>
    withProjectId(projectId, id => savePolicy(id, overrides)),
  )
}

const withProjectId = (
  projectId: unknown,
  answer: (id: string) => Result<TestingPolicyState>,
): Result<TestingPolicyState> =>
  typeof projectId === 'string' && projectId ? answer(projectId) : fail('validation_failed', 'Which project?')

const policyState = (projectId: string): Result<TestingPolicyState> =>
  ok({
    projectId,
    project: projectOverrides(projectId),
    effective: testingPolicy(projectId),
    appTimeoutMinutes: config().testTimeoutMinutes ?? DEFAULT_TESTING_POLICY.timeoutMinutes,
  })

/** Replaces all that was saved for the project. When nothing differs from the defaults, its entry is removed. */
function savePolicy(projectId: string, raw: unknown): Result<TestingPolicyState> {
  const overrides = parseTestingOverrides(raw)
  if (!overrides.ok) return overrides
  const isEmpty = !Object.keys(overrides.data).length
  file.change({ [projectId]: isEmpty ? undefined : overrides.data })
  return policyState(projectId)
}
