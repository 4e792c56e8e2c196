/*
 * Follows the splash over a change of gate and over a gap: the time already waited carries on in
 * the first case, and starts from 0 in the second.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../kit/tokens.css'
import { SplashScreen } from './splash-screen'

test('the lockup comes to those who wait, and stays from one gate to the next', async () => {
  const lockup = page.getByRole('status', { name: 'Loading' }).getByRole('img', { name: 'Part of' })
  const splash = await render(<SplashScreen key="sign-in" />)
  expect(lockup.query()).toBeNull()
  await expect.element(lockup).toBeVisible()
  await expect.element(page.getByRole('img', { name: 'Plovin Platform' })).toBeVisible()

  // A new key mounts a new splash, as the next gate does.
  await splash.rerender(<SplashScreen key="workspace" />)
  expect(lockup.query()).not.toBeNull()
  const logo = page.getByRole('img', { name: 'Plovin Arbenza' }).element()
  expect(Number(getComputedStyle(logo).opacity)).toBeGreaterThan(0)

  await splash.rerender(<p>Projects</p>)
  await splash.rerender(<SplashScreen />)
  expect(lockup.query()).toBeNull()
})
