// Answers the welcome wizard. Its answers are plain values and no `Result`s: where one fails, the wizard goes on without it.

import { handle } from '../../core/bridge/handlers'
import { OnboardingChannels } from '../../core/bridge/onboarding'
import { deviceFacts } from './device'
import { readState, saveState } from './state'

export function registerOnboardingHandlers(): void {
  handle(OnboardingChannels.get, (_, userId) => readState(userId))
  handle(OnboardingChannels.save, (_, userId, state) => saveState(userId, state))
  handle(OnboardingChannels.device, deviceFacts)
}
