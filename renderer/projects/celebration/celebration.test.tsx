/*
 * Checks how names are compared, how announcements reach their listeners, and how `EggHost` turns
 * them into a celebration. The host is drawn with a plain button as its overlay: seeing the button
 * means that a celebration plays, and clicking it ends that.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { announceProjectCreated, onProjectCreated } from './announcements'
import { type CelebrationProps, EggHost } from './egg-host'
import { findEgg, normalizeProjectName } from './names'

afterEach(() => vi.restoreAllMocks())

function Overlay({ projectName, onDone }: CelebrationProps) {
  // “Mr. Wobbo” and “Mr Wobbo” both normalize to `mrwobbo`, so both start a celebration, but only
  // the spelling with the dot fails.
  if (projectName === 'Mr. Wobbo') throw new Error('no picture')
  return (
    <button type="button" onClick={onDone}>
      {projectName}
    </button>
  )
}

test.each([
  ['Über Café 2', 'ubercafe2'],
  ['ガンバ・ル', 'ガンバル'],
  [' !? ', ''],
])('“%s” is compared as “%s”', (name, text) => expect(normalizeProjectName(name)).toBe(text))

test('names are celebrated however they are written, but not within others', () => {
  expect([findEgg('W-Ó-B-B-O!'), findEgg('wobbo 2'), findEgg('—')]).toEqual(['wobbo', null, null])
})

test('a listener that fails keeps none of the others from hearing', () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  const heard = vi.fn()
  const stops = [
    onProjectCreated(() => {
      throw new Error('no')
    }),
    onProjectCreated(heard),
  ]
  announceProjectCreated({ name: 'Tidewatch' })
  for (const stop of stops) stop()
  // Nobody listens any more, so `heard` keeps its single call.
  announceProjectCreated({ name: 'Other' })
  expect(heard).toHaveBeenCalledExactlyOnceWith({ name: 'Tidewatch' })
  expect(told).toHaveBeenCalledExactlyOnceWith('[eggs] a project-created listener failed', new Error('no'))
})

describe('a celebration', () => {
  test('plays alone, and again for the next project', async () => {
    await render(<EggHost overlay={Overlay} />)
    // Announced in one go: the first plays, the second is dropped because one is playing, and the
    // third has no celebration.
    for (const name of ['Wobbo', 'Mr Wobbo', 'Tidewatch']) announceProjectCreated({ name })
    await page.getByRole('button', { name: 'Wobbo', exact: true }).click()
    // “Mr Wobbo” would show up now if it had been queued.
    await expect.element(page.getByRole('button')).not.toBeInTheDocument()
    announceProjectCreated({ name: 'Mr Wobbo' })
    await expect.element(page.getByRole('button', { name: 'Mr Wobbo' })).toBeVisible()
  })

  test('that fails closes itself', async () => {
    const told = vi.spyOn(console, 'error').mockImplementation(() => {})
    await render(<EggHost overlay={Overlay} />)
    announceProjectCreated({ name: 'Mr. Wobbo' })
    await vi.waitFor(() =>
      expect(told).toHaveBeenCalledWith(
        '[eggs] failed to load the egg; the app keeps running',
        new Error('no picture'),
      ),
    )
    // The failed celebration has to be closed for this one to start, and its new key gives it a
    // fresh error boundary.
    announceProjectCreated({ name: 'Wobbo' })
    await expect.element(page.getByRole('button', { name: 'Wobbo' })).toBeVisible()
  })
})
