// How far a user has come in the welcome wizard, and what it shows of this computer.

export const OnboardingChannels = {
  get: 'onboarding:get',
  save: 'onboarding:save',
  device: 'onboarding:device',
} as const

type OnboardingState = unknown
type DeviceFacts = unknown

export interface OnboardingRequests {
  'onboarding:get': (userId: string) => OnboardingState | null
  'onboarding:save': (userId: string, state: unknown) => OnboardingState
  'onboarding:device': () => DeviceFacts
}
