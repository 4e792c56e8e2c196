/*
 * Checks `PictureCard` in a real browser, where computed styles and image loading can be observed.
 * One test follows the focus from the open button to the checkbox on the plate and reads the
 * plate's opacity on the way. The other loads generated pictures of two shapes and compares how
 * they are fitted.
 */
import axe from 'axe-core'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../tokens.css'
import { Checkbox } from '..'
import { PictureCard, Plate } from './picture-card'

/**
 * An inline SVG has a known natural size and needs no file. Encoding keeps its quotes and angle
 * brackets from breaking the address.
 */
const picture = (width: number, height: number) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"/>`)}`

test('what lies on a picture comes with the focus, and stays while it is ticked', async () => {
  const open = vi.fn()
  const title = 'Everything that the harbour master has to see before the gates can be closed'
  const screen = await render(
    <main style={{ width: 258 }}>
      <PictureCard
        src={picture(960, 600)}
        title={title}
        plate={
          <Plate>
            <Checkbox aria-label="Select" />
          </Plate>
        }
        onOpen={open}
      />
    </main>,
  )
  const box = screen.getByRole('checkbox', { name: 'Select' })
  const card = screen.getByRole('region', { name: title })
  const plates = () => getComputedStyle(box.element().closest('[class*="plates"]')!).opacity
  // `clientWidth` leaves borders out: 258 pixels less one on each side gives 256.
  expect([card.element().clientWidth, plates()]).toEqual([256, '0'])

  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  expect(open).toHaveBeenCalledOnce()
  await userEvent.tab()
  await expect.element(box).toHaveFocus()
  await expect.poll(plates).toBe('1')
  // Space ticks the box, and the blur then takes the focus away, so only the tick can keep the
  // plate visible.
  await userEvent.keyboard(' ')
  ;(box.element() as HTMLElement).blur()
  await expect.poll(plates).toBe('1')
  expect((await axe.run(screen.container)).violations.map(({ id }) => id)).toEqual([])
})

test('a wide picture fills its card, a tall one stands whole', async () => {
  const screen = await render(
    <>
      <PictureCard src={picture(960, 600)} title="Desk" />
      <PictureCard src={picture(390, 844)} title="Phone" />
    </>,
  )
  const fits = () =>
    [...screen.container.querySelectorAll('img')].map(image => getComputedStyle(image).objectFit)
  // Polled because the shape is known only after loading: 600 is not above 960, so `cover`, but
  // 844 is above 390, so `contain`.
  await expect.poll(fits).toEqual(['cover', 'contain'])
})
