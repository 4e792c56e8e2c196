// How long a step of testing may take, and how strictly its reviewer judges. The screens and the main process read, check and
// word these settings with the same functions.

import { isObject } from '../../../common/texts'
import { fail, ok, type Result } from '../result'

const LLM_REVIEW_MODES = ['balanced', 'strict'] as const
export type LlmReviewMode = (typeof LLM_REVIEW_MODES)[number]

export interface TestingFields {
  /** For each test step. */
  timeoutMinutes: number
  llmReview: LlmReviewMode
  /** How many reviews of an iteration may still report new findings, in the balanced mode. */
  llmReviewRounds: number
}

/** The fields that are set at one place; those that are missing come from elsewhere. */
export type TestingOverrides = Partial<TestingFields>

/** Where a field's value comes from: the first of these that has one. */
type PolicySource = 'run' | 'project' | 'app' | 'default'

export interface TestingPolicy extends TestingFields {
  sources: Record<keyof TestingFields, PolicySource>
}

export interface TestingPolicyState {
  projectId: string
  /** What is saved for the project. */
  project: TestingOverrides
  /** The settings of the next run, unless that run overrides some. */
  effective: TestingPolicy
  appTimeoutMinutes: number
}

interface Range {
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

const SOURCE_LABEL: Record<PolicySource, string> = {
  run: 'this run',
  project: 'this project',
  app: 'app default',
  default: 'default',
}

export const inRange = (value: unknown, { min, max }: Range): value is number =>
  Number.isInteger(value) && Number(value) >= min && Number(value) <= max

const between = ({ min, max }: Range) => `from ${min} to ${max}`

/** What each field may be, and what people are told of any other value. Of several wrong fields, they hear of the first. */
const RULES: { [Name in keyof TestingFields]: { valid(value: unknown): boolean; refusal: string } } = {
  timeoutMinutes: {
    valid: value => inRange(value, TIMEOUT_MINUTES_RANGE),
    refusal: `The time limit must be a whole number of minutes ${between(TIMEOUT_MINUTES_RANGE)}.`,
  },
  llmReview: {
    valid: value => LLM_REVIEW_MODES.some(mode => mode === value),
    refusal: `The LLM review must be ${LLM_REVIEW_MODES.map(mode => `"${mode}"`).join(' or ')}.`,
  },
  llmReviewRounds: {
    valid: value => inRange(value, LLM_REVIEW_ROUNDS_RANGE),
    refusal: `The LLM review rounds must be a whole number ${between(LLM_REVIEW_ROUNDS_RANGE)}.`,
  },
}

const FIELDS = Object.keys(RULES) as (keyof TestingFields)[]

/** For stored settings: what can't be used is left out. */
export function sanitizeTestingOverrides(raw: unknown): TestingOverrides {
  if (!isObject(raw)) return {}
  const validNames = FIELDS.filter(name => RULES[name].valid(raw[name]))
  return Object.fromEntries(validNames.map(name => [name, raw[name]]))
}

/** For settings that somebody has just made: what can't be used is refused. */
export function parseTestingOverrides(raw: unknown): Result<TestingOverrides> {
  if (raw === undefined || raw === null) return ok({})
  if (!isObject(raw)) return fail('validation_failed', 'The test settings must be an object.')
  const wrongName = FIELDS.find(name => (raw[name] ?? null) !== null && !RULES[name].valid(raw[name]))
  return wrongName ? fail('validation_failed', RULES[wrongName].refusal) : ok(sanitizeTestingOverrides(raw))
}

interface PolicyLayers {
  run?: TestingOverrides | null
  project?: TestingOverrides | null
  appTimeoutMinutes?: number | null
}

/** Each field by itself comes from the first layer that has it. */
export function resolveTestingPolicy({ run, project, appTimeoutMinutes }: PolicyLayers): TestingPolicy {
  const ofRun = sanitizeTestingOverrides(run)
  const ofProject = sanitizeTestingOverrides(project)
  const ofApp = sanitizeTestingOverrides({ timeoutMinutes: appTimeoutMinutes })

  function sourceOf(name: keyof TestingFields): PolicySource {
    if (name in ofRun) return 'run'
    if (name in ofProject) return 'project'
    if (name in ofApp) return 'app'
    return 'default'
  }

  return {
    ...DEFAULT_TESTING_POLICY,
    ...ofApp,
    ...ofProject,
    ...ofRun,
    sources: {
      timeoutMinutes: sourceOf('timeoutMinutes'),
      llmReview: sourceOf('llmReview'),
      llmReviewRounds: sourceOf('llmReviewRounds'),
    },
  }
}

/** "balanced, up to 3 rounds" */
function reviewWords({ llmReview, llmReviewRounds }: TestingFields): string {
  if (llmReview !== 'balanced') return llmReview
  return `balanced, up to ${llmReviewRounds} ${llmReviewRounds === 1 ? 'round' : 'rounds'}`
}

/** "60 min per step (default) · LLM review: balanced, up to 3 rounds (this project / default)" */
export function describeTestingPolicy(policy: TestingPolicy): string {
  const { timeoutMinutes, llmReview, llmReviewRounds } = policy.sources
  const sources = [...new Set([llmReview, llmReviewRounds])].map(source => SOURCE_LABEL[source])
  const limit = `${policy.timeoutMinutes} min per step (${SOURCE_LABEL[timeoutMinutes]})`
  return `${limit} · LLM review: ${reviewWords(policy)} (${sources.join(' / ')})`
}

/** The settings of the next run, for somebody who is about to start it. */
export const policyLine = (policy: TestingFields): string =>
  `Each step may run up to ${policy.timeoutMinutes} min · LLM review: ${reviewWords(policy)}`
