/** The four steps of the welcome: what they are called, and how far somebody has come in them. */
import type { OnboardingState, WizardStep } from '../../../main/pipeline/onboarding/state'

export const WIZARD_STEPS = ['repository', 'template', 'integrations', 'project'] as const

export const STEP_META: Readonly<Record<WizardStep, { title: string; description: string }>> = {
  repository: {
    title: 'Set up repository',
    description: 'Connect a provider and choose where repositories live on this device.',
  },
  template: {
    title: 'Set up pipeline template',
    description: 'Pick the stages every new project runs through.',
  },
  integrations: {
    title: 'Set up integrations',
    description: 'Check the tools each stage calls.',
  },
  project: {
    title: 'Import or create project',
    description: 'Bring a repository in, or start from a premise.',
  },
}

export type StepStatus = 'current' | 'done' | 'skipped' | 'upcoming'

export const statusOf = (state: OnboardingState, step: WizardStep): StepStatus =>
  step === state.step ? 'current' : (state.steps[step] ?? 'upcoming')

/** Whether the list of steps leads there: where the user has been before, which can be later steps after going back. */
export function isReachable(state: OnboardingState, step: WizardStep): boolean {
  if (step === state.step) return false
  return step in state.steps || WIZARD_STEPS.indexOf(step) < WIZARD_STEPS.indexOf(state.step)
}

/** The state of somebody who sees the welcome for the first time. */
export const fresh = (): OnboardingState => ({
  step: 'repository',
  steps: {},
  templateId: null,
  startedAt: new Date().toISOString(),
  finishedAt: null,
})
