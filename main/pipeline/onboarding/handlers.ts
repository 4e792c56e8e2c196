// Answers the welcome wizard. Its answers are plain values and no `Result`s: where one fails, the wizard goes on without it.

import { handle } from '../../core/bridge/handlers'
import { OnboardingChannels } from '../../core/bridge/onboarding'
import { device } from './device'
import { get, save } from './state'

export function registerOnboardingHandlers(): void {
  handle(OnboardingChannels.get, (_, userId) => get(userId))
  handle(OnboardingChannels.save, (_, userId, state) => save(userId, state))
  handle(OnboardingChannels.device, device)
}
