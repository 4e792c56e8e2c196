// How far a user has come in the welcome wizard, and what it shows of this computer.

import type { DeviceFacts } from '../../pipeline/onboarding/device'
import type { OnboardingState } from '../../pipeline/onboarding/state'

export const OnboardingChannels = {
  get: 'onboarding:get',
  save: 'onboarding:save',
  device: 'onboarding:device',
} as const

export interface OnboardingRequests {
  'onboarding:get': (userId: string) => OnboardingState | null
  'onboarding:save': (userId: string, state: OnboardingState) => OnboardingState
  'onboarding:device': () => DeviceFacts
}
