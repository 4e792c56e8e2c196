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

/** By project. */
const file = settingsFile<Record<string, unknown>>('testing.json')

const projectOverrides = (projectId: string): TestingOverrides =>
  sanitizeTestingOverrides(file.read()[projectId])

/** For no project in particular: what the application itself is set to. */
export const testingPolicy = (projectId: string | null, run: TestingOverrides | null = null): TestingPolicy =>
  resolveTestingPolicy({
    run,
    project: projectId ? projectOverrides(projectId) : null,
    appTimeoutMinutes: config().testTimeoutMinutes,
  })

/** What a start was asked to do otherwise, this one time. Null: nothing. */
export function runOverride(options: StartOptions | null | undefined): Result<TestingOverrides | null> {
  const read = parseTestingOverrides(options?.testing)
  return read.ok && !Object.keys(read.data).length ? ok(null) : read
}

/** Once, at start-up. */
export function registerTestingHandlers(): void {
  handle(TestingChannels.policy, (_, projectId) => ofProject(projectId, policyState))
  handle(TestingChannels.savePolicy, (_, projectId, overrides) =>
    ofProject(projectId, id => savePolicy(id, overrides)),
  )
}

const ofProject = (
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

/** The new policy takes the place of all that was saved; without any, the project is forgotten. */
function savePolicy(projectId: string, raw: unknown): Result<TestingPolicyState> {
  const read = parseTestingOverrides(raw)
  if (!read.ok) return read
  file.change({ [projectId]: Object.keys(read.data).length ? read.data : undefined })
  return policyState(projectId)
}
