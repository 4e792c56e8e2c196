// How far a user has come in the welcome wizard, and what it shows of this computer.

import type { DeviceFacts } from '../../pipeline/onboarding/device'
import type { OnboardingState } from '../../pipeline/onboarding/state'
import { ask, channels } from './operations'

export const OnboardingChannels = channels('onboarding:', {
  get: ask<(userId: string) => OnboardingState | null>(),
  save: ask<(userId: string, state: OnboardingState) => OnboardingState>(),
  device: ask<() => DeviceFacts>(),
})
