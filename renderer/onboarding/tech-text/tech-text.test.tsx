/*
 * Checks the layout by itself and then the mounted component, both with a real canvas in a
 * browser, since the expected numbers come from measured glyphs. The layout test calls the layout
 * functions directly. The drawing test counts animation frame requests to tell whether the
 * component is at rest.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import { DEFAULTS } from './settings'
import { TechText } from './tech-text'
import { layOut, measureOn } from './word'

function placed(text: string, width: number, height: number) {
  // Aligned right, the ink ends 5% of the width before the container's edge, whatever the font
  // measures.
  const settings = { ...DEFAULTS, text, align: 'right' } as const
  const context = document.createElement('canvas').getContext('2d')!
  return layOut(measureOn(context, settings, 'sans-serif'), settings, { width, height })
}

test('a text shrinks until it fits, and never grows', () => {
  const large = placed('Part of', 2000, 900)
  expect(large.word.size).toBe(150)
  // 2000 − 0.05 × 2000 = 1900.
  expect(large.word.right).toBeCloseTo(1900)
  // Index 4 is the space: it gets no place but still counts.
  expect(large.places.map(({ index }) => index)).toEqual([0, 1, 2, 3, 5, 6])
  const { word, places } = placed('Part of', 120, 900)
  // Fonts don't shrink quite evenly.
  expect(word.right - word.left).toBeCloseTo(108, -1)
  // Each letter stands where it stands in the whole.
  expect(places[0]!.box.x1).toBeCloseTo(word.left, 0)
  // The sixth place is the "f", whose index in the text is 6.
  expect(places[5]!.box.x2).toBeCloseTo(word.right, 0)
  const low = placed('Part of', 2000, 50).word
  // 0.66 × 50 = 33; a precision of −1 allows a difference of less than 5.
  expect(low.bottom - low.top).toBeCloseTo(33, -1)
})

test('it is drawn only while something moves', async () => {
  const frames = vi.spyOn(window, 'requestAnimationFrame')
  await render(
    <>
      <button type="button">Elsewhere</button>
      <div style={{ width: 600, height: 200 }}>
        <TechText text="Harbour" sweep={false} />
      </div>
    </>,
  )
  // Wherever an earlier test has left the pointer, it keeps the text awake when it lies on it.
  await page.getByRole('button').hover()
  const text = page.getByRole('img', { name: 'Harbour' })
  const { width, height } = text.element().getBoundingClientRect()
  expect([width, height]).toEqual([600, 200])
  const resting = async () => {
    // Without `before > 0`, a text that hasn't begun to draw would pass as resting.
    const before = frames.mock.calls.length
    await new Promise(done => setTimeout(done, 200))
    return before > 0 && frames.mock.calls.length === before
  }
  await expect.poll(resting).toBe(true)
  const canvas = text.element().querySelector('canvas')!
  const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height)
  // An untouched canvas holds only zeros, so this shows that the text was still there after
  // drawing stopped.
  expect(data.some(value => value === 255)).toBe(true)

  await text.hover()
  // Waits until the hover has taken effect before frames are counted.
  await expect.poll(() => (text.element() as HTMLElement).style.cursor).toBe('grab')
  expect(await resting()).toBe(false)
  await page.getByRole('button').hover()
  await expect.poll(resting).toBe(true)
})
