/*
 * Checks the cartoon in two ways. Timing, curves, shakes and patterns are plain functions of the
 * frame number, so they are called with chosen frames and nothing is rendered. The player and the
 * overlay are mounted in a real browser, to see that playback ends by itself or by skipping, that
 * the end is reported once, and that the focus is kept and given back.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { slamScale } from './effects/curves'
import { bandEdges } from './effects/footage'
import { snapPeriod } from './effects/patterns'
import { shakeAt } from './effects/shake'
import { CelebrationOverlay } from './overlay'
import { Player } from './player/player'
import { spring } from './player/spring'
import { timecode } from './scenes/gif-one'
import { nameSize } from './scenes/impact-card'
import { DURATION_IN_FRAMES, musicVolumeAt, SCENES } from './timeline'

test('the scenes follow each other without a gap, over 29 seconds', () => {
  expect(SCENES.map(scene => scene.from)).toEqual([0, 36, 120, 288, 312, 408, 576, 600, 690, 825])
  expect(DURATION_IN_FRAMES).toBe(870)
})

// The song fades in over 12 frames and out over the last 75, from 795 to 870. At frame 830, 40 of
// those 75 are left.
test.each([
  [0, 0],
  [6, 0.5],
  [12, 1],
  [795, 1],
  [830, 40 / 75],
  [870, 0],
])('at frame %i the song’s volume is %f', (frame, volume) => expect(musicVolumeAt(frame)).toBeCloseTo(volume))

// The delay is 5 frames, so frame 5 is still 0. Only the damping differs: 12 lets the spring pass
// its end by more than 5%, 60 never lets it pass.
test('a spring starts at rest, swings beyond its end unless it is damped too much, and comes to rest there', () => {
  const frames = Array.from({ length: 120 }, (_, frame) => frame)
  const light = frames.map(frame => spring(frame, 30, 5, { damping: 12, stiffness: 180 }))
  const heavy = frames.map(frame => spring(frame, 30, 5, { damping: 60, stiffness: 180 }))
  expect([light[5], heavy[5]]).toEqual([0, 0])
  expect(Math.max(...light)).toBeGreaterThan(1.05)
  expect(Math.max(...heavy)).toBeLessThanOrEqual(1)
  expect(light.at(-1)).toBeCloseTo(1, 3)
  expect(heavy.at(-1)).toBeCloseTo(1, 3)
})

// Until the hit the spring is at 0, so the full 16% of pressing multiplies the fall: 7 × 1.16 at
// the start, 1 × 1.16 on landing. Later the spring nears 1 and takes the 16% away.
test('what slams lands pressed flat, and rests at its own size', () => {
  const at = (frame: number) => slamScale(frame, 30, 1, { start: 0, hit: 5, from: 7 })
  expect([at(0), at(5), at(80)]).toEqual([7 * 1.16, 1.16, expect.closeTo(1, 3)])
})

// With start 5 and decay 20, frames 5 to 24 may move; 25 is already still. The noise can be
// negative, hence the absolute value.
test('the camera is still before a shake, after it and with reduced motion', () => {
  const shake = (frame: number, amplitude: number) =>
    Math.abs(shakeAt(frame, { start: 5, decay: 20, amplitude, seed: 'title' }).x)
  expect([shake(4, 30), shake(25, 30), shake(7, 0)]).toEqual([0, 0, 0])
  expect(shake(7, 30)).toBeGreaterThan(0)
})

// 1.4 + 3.6 is 5 degrees, which fits 72 times and stays as it is. 0.77 + 6.84 is 7.61, which fits
// 47.3 times and is stretched to 47 whole periods. Fourteen bands have fifteen edges.
test('whole speed lines fill the circle, and the bands of a torn picture its height', () => {
  expect(snapPeriod(1.4, 3.6)).toEqual({ period: 5, line: 1.4 })
  expect(snapPeriod(0.77, 6.84).period).toBe(360 / 47)
  const edges = bandEdges('glitch-1', 3, 14, 900)
  expect([edges.length, edges[0], edges.at(-1)]).toEqual([15, 0, 900])
  expect(edges).toEqual([...edges].sort((a, b) => a - b))
})

// Frame 167 is 5 × 30 + 17. The emoji takes two UTF-16 units, so a size taken from the string's
// length would treat 14 of them like 28 letters.
test('the timecode counts frames, and a name’s size its letters', () => {
  expect([timecode(30, 30), timecode(167, 30)]).toEqual(['00:00:01:00', '00:00:05:17'])
  expect([nameSize('🍮', 1440, 900), nameSize('x'.repeat(60), 1440, 900)]).toEqual([153, expect.closeTo(63)])
  expect(nameSize('🍮'.repeat(14), 1440, 900)).toBe(nameSize('x'.repeat(14), 1440, 900))
})

test('a hidden window, which draws nothing, comes to the end all the same', async () => {
  // The callback is dropped, as in a window that isn't painted, so the end can't depend on a frame
  // being drawn.
  const frames = vi.spyOn(window, 'requestAnimationFrame').mockReturnValue(0)
  const onEnd = vi.fn()
  const song = { src: '', volumeAt: () => 0 }
  await render(
    <Player fps={30} duration={3} width={10} height={10} song={song} prepare={nothing} onEnd={onEnd}>
      {null}
    </Player>,
  )
  await expect.poll(() => onEnd.mock.calls.length).toBe(1)
  frames.mockRestore()
})
/**
 * May stand below its use, because a test's body runs only after the whole module has been
 * evaluated.
 */
const nothing = async () => {}

test('skipping ends it once, however often it is asked for, and the focus goes back', async () => {
  const onDone = vi.fn()
  const app = (playing: boolean) => (
    <>
      <button type="button">Import</button>
      {playing && <CelebrationOverlay projectName="Wobbo" onDone={onDone} />}
    </>
  )
  const screen = await render(app(false))
  const button = page.getByRole('button', { name: 'Import' })
  // The button needs the focus before the overlay opens, or there would be nothing to give it back
  // to.
  await button.click()
  await screen.rerender(app(true))

  const layer = page.getByRole('dialog', { name: 'Wobbo Goes!' })
  await expect.element(layer).toHaveFocus()
  expect(button.element().closest('[inert]')).not.toBeNull()
  await userEvent.keyboard('{Tab}')
  await expect.element(layer).toHaveFocus()
  // No key is pressed after the last check, so the focus has to get from the layer to the button
  // without one.
  await expect.element(page.getByRole('button', { name: 'Skip intro' })).toHaveFocus()

  // Enter would press the focused button, so all three keys ask for the end.
  await userEvent.keyboard('{Escape}{Escape}{Enter}')
  await expect.poll(() => onDone.mock.calls.length).toBe(1)
  await screen.rerender(app(false))
  await expect.element(button).toHaveFocus()
  // Counted again after unmounting, to catch a second call that comes late.
  expect(onDone).toHaveBeenCalledOnce()
})
