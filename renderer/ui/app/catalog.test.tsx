/*
 * Opens the whole application in a build that isn't packaged, with a catalog address in the hash,
 * and expects the section named there.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { resetBridge } from '../../for-tests/fake-bridge'
import { App } from './app'

test('a development build shows the design catalog on its address, and nothing else', async () => {
  resetBridge({ 'app:info': () => ({ isPackaged: false }) as never })
  window.location.hash = '#/__catalog/chips'
  const screen = await render(<App />)
  await expect.element(screen.getByTestId('catalog')).toHaveAttribute('data-section', 'chips')
})
