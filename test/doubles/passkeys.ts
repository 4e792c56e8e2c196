// A device that keeps passkeys, played by the browser itself: web pages notice no difference. Nobody has to touch it:
// it confirms each use at once, as if the user had just shown a finger or a PIN.

import type { Page } from 'playwright-core'

export async function addPasskeyDevice(page: Page): Promise<void> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('WebAuthn.enable')
  await devtools.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      transport: 'internal',
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
      automaticPresenceSimulation: true,
    },
  })
}
