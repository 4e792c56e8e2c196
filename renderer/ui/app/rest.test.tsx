/*
 * Lets a real spinner go idle and wakes it, with short times in place of the minute and the
 * second.
 */
import { expect, onTestFinished, test } from 'vitest'
import { render } from 'vitest-browser-react'
import '../kit/tokens.css'
import { Loading } from '../kit'
import { restWhileAway } from './rest'

test('a spinner goes on in small steps while nobody is there, and turns again at the first movement', async () => {
  await render(<Loading>Loading…</Loading>)
  const [spinner] = document.getAnimations()
  onTestFinished(restWhileAway(100, 20))
  await expect.poll(() => spinner?.playState).toBe('paused')
  const before = Number(spinner?.currentTime)
  await expect.poll(() => Number(spinner?.currentTime)).toBeGreaterThan(before)
  // Listeners run within `dispatchEvent`, so the spinner already turns when the next line looks.
  window.dispatchEvent(new PointerEvent('pointermove'))
  expect(spinner?.playState).toBe('running')
})
