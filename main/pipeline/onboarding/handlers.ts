// Answers the welcome wizard, with plain values: it goes on without what it can't learn or keep.

import { handle } from '../../core/bridge/handlers'
import { OnboardingChannels } from '../../core/bridge/onboarding'
import { device } from './device'
import { get, save } from './state'

export function registerOnboardingHandlers(): void {
  handle(OnboardingChannels.get, (_, userId) => get(userId))
  handle(OnboardingChannels.save, (_, userId, state) => save(userId, state))
  handle(OnboardingChannels.device, device)
}
