/** The testing settings as the form holds them, and how they are read from the project, saved, and given to a single run. */
import {
  DEFAULT_TESTING_POLICY,
  inRange,
  LLM_REVIEW_ROUNDS_RANGE,
  type LlmReviewMode,
  type TestingFields,
  type TestingOverrides,
  TIMEOUT_MINUTES_RANGE,
} from '../../../../main/core/bridge/testing-policy'

/** What the project sets itself. For null, the form shows the default. */
export interface SettingsForm {
  /** Minutes, as typed. Empty: the application's own limit applies. */
  timeout: string
  llmReview: LlmReviewMode | null
  llmReviewRounds: number | null
}

export const ROUND_OPTIONS = Array.from(
  { length: LLM_REVIEW_ROUNDS_RANGE.max - LLM_REVIEW_ROUNDS_RANGE.min + 1 },
  (_, index) => LLM_REVIEW_ROUNDS_RANGE.min + index,
)

export const formOf = ({ timeoutMinutes, llmReview, llmReviewRounds }: TestingOverrides): SettingsForm => ({
  timeout: timeoutMinutes === undefined ? '' : String(timeoutMinutes),
  llmReview: llmReview ?? null,
  llmReviewRounds: llmReviewRounds ?? null,
})

export const reviewOf = ({ llmReview }: SettingsForm) => llmReview ?? DEFAULT_TESTING_POLICY.llmReview

export const roundsOf = ({ llmReviewRounds }: SettingsForm) =>
  llmReviewRounds ?? DEFAULT_TESTING_POLICY.llmReviewRounds

/** Null: the text is no whole number of minutes within the limits. */
export function minutesOf(text: string): number | null {
  const minutes = /^\d+$/.test(text.trim()) ? Number(text) : null
  return inRange(minutes, TIMEOUT_MINUTES_RANGE) ? minutes : null
}

export const timeoutError = (text: string): string | null =>
  text.trim() && minutesOf(text) === null
    ? `Enter a whole number of minutes from ${TIMEOUT_MINUTES_RANGE.min} to ${TIMEOUT_MINUTES_RANGE.max}.`
    : null

/** What is saved for the project: only what it sets itself. */
export function savedOverrides({ timeout, llmReview, llmReviewRounds }: SettingsForm): TestingOverrides {
  const timeoutMinutes = minutesOf(timeout)
  return {
    ...(timeoutMinutes !== null && { timeoutMinutes }),
    ...(llmReview && { llmReview }),
    ...(llmReviewRounds !== null && { llmReviewRounds }),
  }
}

/** What a single run is told: every setting, as the form shows it, whatever the project has saved. */
export const runOverrides = (form: SettingsForm, appTimeoutMinutes: number): TestingFields => ({
  timeoutMinutes: minutesOf(form.timeout) ?? appTimeoutMinutes,
  llmReview: reviewOf(form),
  llmReviewRounds: roundsOf(form),
})
