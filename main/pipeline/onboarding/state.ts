// Keeps on disk how far each user of this computer has come in the welcome wizard.

import { fieldsOf } from '../../../common/json'
import { settingsFile } from '../../core/settings-file'

const WIZARD_STEPS = ['repository', 'template', 'integrations', 'project'] as const
const LONGEST_ID = 120

export type WizardStep = (typeof WIZARD_STEPS)[number]
type Outcome = 'done' | 'skipped'

export interface OnboardingState {
  step: WizardStep
  steps: Partial<Record<WizardStep, Outcome>>
  /** The template that the user has chosen. Null: none yet. */
  templateId: string | null
  startedAt: string
  /** Null: the wizard is still shown. */
  finishedAt: string | null
}

/** The states by user id. A damaged file counts as empty, and the next save replaces it. */
const file = settingsFile<Record<string, unknown>>('onboarding.json')

/** How far a user has come. Null: they haven't begun. */
export function get(userId: string): OnboardingState | null {
  const states = file.read()
  return isText(userId) && Object.hasOwn(states, userId) ? clean(states[userId]) : null
}

export function save(userId: string, state: unknown): OnboardingState {
  if (!isText(userId)) throw new Error('No user to save the wizard progress for.')
  const cleaned = clean(state)
  file.change({ [userId]: cleaned })
  return cleaned
}

/** Reads a state as a screen or the file has it. What is missing or can't be read gets the value of a new state. */
export function clean(value: unknown): OnboardingState {
  const state = fieldsOf(value)
  const outcomes = fieldsOf(state.steps)
  return {
    step: WIZARD_STEPS.find(step => step === state.step) ?? 'repository',
    steps: Object.fromEntries(
      WIZARD_STEPS.filter(step => isOutcome(outcomes[step])).map(step => [step, outcomes[step]]),
    ),
    templateId: isText(state.templateId) ? state.templateId.slice(0, LONGEST_ID) : null,
    startedAt: isTime(state.startedAt) ? state.startedAt : new Date().toISOString(),
    finishedAt: isTime(state.finishedAt) ? state.finishedAt : null,
  }
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const isTime = (value: unknown): value is string =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value))
const isOutcome = (value: unknown): value is Outcome => value === 'done' || value === 'skipped'
