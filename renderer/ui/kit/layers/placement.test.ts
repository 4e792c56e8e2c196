/*
 * Checks the arithmetic of both placement functions on plain numbers, with the window's size
 * passed in so that the real one is never read.
 */
import { expect, test } from 'vitest'
import { placeAtPointer, placeAtTrigger } from './placement'

const room = { width: 1000, height: 800 }
const box = (top: number, bottom: number) => ({ top, bottom, left: 100, right: 300 })

// In the third row 150px are left below but only 100px above, so the panel stays below, at most
// 150 - 12 = 138px high.
test.each([
  ['under the trigger', box(20, 52), 'left', { top: 56, left: 100, maxHeight: 360 }],
  ['over it, where there is more room', box(500, 600), 'right', { bottom: 304, right: 700, maxHeight: 360 }],
  ['under it, where both sides are short', box(100, 650), 'left', { top: 654, left: 100, maxHeight: 138 }],
  ['with one entry visible at the edge', box(4, 795), 'left', { top: 799, left: 100, maxHeight: 32 }],
] as const)('a panel opens %s', (_, trigger, align, placement) => {
  expect(placeAtTrigger(trigger, align, room)).toEqual(placement)
})

// 900 + 208 passes 992, so that menu turns over to 692; 150 - 208 is negative, so 8 holds instead.
test.each([
  [
    { x: 10, y: 20 },
    { left: 10, top: 20 },
  ],
  [
    { x: 900, y: 700 },
    { left: 692, top: 500 },
  ],
  [
    { x: 150, y: 20 },
    { left: 8, top: 20 },
    { width: 300, height: 800 },
  ],
])('a menu at the pointer %o stays in the window', (at, position, window = room) => {
  expect(placeAtPointer(at, { width: 208, height: 200 }, window)).toEqual(position)
})
