// The testing settings of a project, and what a run makes of them.

import {
  DEFAULT_TESTING_POLICY,
  type TestingOverrides,
  type TestingPolicy,
} from '../../../core/bridge/testing-policy'

/** For no project in particular: what the application itself is set to. */
export function testingPolicy(
  _projectId: string | null,
  _run: TestingOverrides | null = null,
): TestingPolicy {
  return {
    ...DEFAULT_TESTING_POLICY,
    sources: { timeoutMinutes: 'default', llmReview: 'default', llmReviewRounds: 'default' },
  }
}
