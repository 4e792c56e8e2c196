/** Opens the welcome at one of its steps. */
import { render } from 'vitest-browser-react'
import type { OnboardingState, WizardStep } from '../../main/pipeline/onboarding/state'
import { resetBridge } from '../for-tests/fake-bridge'
import { me, SIGNED_IN } from '../for-tests/people'
import { App } from '../ui/app/app'

/**
 * The given answers are spread last, so a test can replace any default, even the record of the
 * welcome itself.
 */
export async function openWelcome(
  step: WizardStep,
  answers: NonNullable<Parameters<typeof resetBridge>[0]> = {},
) {
  // No outcome is noted, even when a later step is opened: the steps before it can be reached by
  // their position, but count as “upcoming” and not as done.
  const begun: OnboardingState = {
    step,
    steps: {},
    templateId: null,
    startedAt: '2026-03-01T10:00:00.000Z',
    finishedAt: null,
  }
  localStorage.clear()
  resetBridge({
    'auth:bootstrap': () => SIGNED_IN,
    'workspace:resolve': () => ({ ok: true, data: { status: 'ready', me: me() } }),
    'onboarding:get': () => begun,
    'onboarding:save': (_, state) => state,
    'onboarding:device': () => ({ model: 'Workbook 14', os: 'Debian 13' }),
    ...answers,
  })
  await render(<App />)
}
