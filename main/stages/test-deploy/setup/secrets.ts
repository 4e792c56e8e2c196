// Which of the setup's values are secret, and one way to take them out of everything that is logged, shown, sent or given to an
// agent.

import type { DeploySetup } from '../../../deploy/setup'

export const MASK = '«secret»'

/**
 * Secret is what the user has typed or the application has generated, but nothing that the setup shows anyway: its address, its
 * ports, words like "production" and "true", plain numbers.
 */
export function secretsOf(_setup: DeploySetup): string[] {
  throw new Error('This isn’t built yet.')
}

/** Also finds them URL-encoded and escaped in JSON. */
export function masker(_secrets: readonly string[]): (text: string) => string {
  throw new Error('This isn’t built yet.')
}
