// How long a step of testing may take, and how strictly its reviewer judges. The screens and the main process read, check and
// word these settings with the same functions.

export const LLM_REVIEW_MODES = ['balanced', 'strict'] as const
export type LlmReviewMode = (typeof LLM_REVIEW_MODES)[number]

export interface TestingFields {
  /** Of each test step. */
  timeoutMinutes: number
  llmReview: LlmReviewMode
  /** How many reviews of an iteration may still report new findings, in the balanced mode. */
  llmReviewRounds: number
}

/** An empty record overrides nothing. */
export type TestingOverrides = Partial<TestingFields>

/** Where a field's value comes from; the first of these that has one. */
export type PolicySource = 'run' | 'project' | 'app' | 'default'

export interface TestingPolicy extends TestingFields {
  sources: Record<keyof TestingFields, PolicySource>
}

export interface TestingPolicyState {
  projectId: string
  /** What is saved for the project. */
  project: TestingOverrides
  /** Without what a single run overrides. */
  effective: TestingPolicy
  appTimeoutMinutes: number
}

export interface Range {
  min: number
  max: number
}

export const TIMEOUT_MINUTES_RANGE: Range = { min: 5, max: 360 }
export const LLM_REVIEW_ROUNDS_RANGE: Range = { min: 1, max: 5 }
export const DEFAULT_TESTING_POLICY: TestingFields = {
  timeoutMinutes: 60,
  llmReview: 'balanced',
  llmReviewRounds: 3,
}
