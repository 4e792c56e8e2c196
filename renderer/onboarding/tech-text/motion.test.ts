/*
 * Pins the arithmetic behind the motion to worked numbers, with neither canvas nor scene. Inputs
 * go straight into the functions and the results are compared, so the tests share no state and may
 * run in any order.
 */
import { expect, test } from 'vitest'
import { falloffStops } from './lens'
import { filledPart, fillingAt } from './metrics'
import { approach, clamp01, noise, signed, smoothstep } from './motion'
import { pointAround } from './selection'

test('chance follows from its seeds, each of them', () => {
  expect(noise(1, 2, 3)).toBeCloseTo(0.706532, 6)
  // With the other seeds fixed, every step of the hash can be undone, so different whole numbers
  // never meet in one value.
  const many = Array.from({ length: 2000 }, (_, index) => noise(3, index, 11))
  expect(new Set(many).size).toBe(2000)
  expect(many.every(value => value >= 0 && value < 1)).toBe(true)
  expect(many.reduce((sum, value) => sum + value) / 2000).toBeCloseTo(0.5, 1)
})

// -0.4 rounds to -0, which equals 0 and so gets no sign.
test.each([
  [12.4, '+12'],
  [-3, '−3'],
  [-0.4, '0'],
  [0, '0'],
])('%d reads %s', (value, text) => expect(signed(value)).toBe(text))

test('what is no number counts as nothing', () => {
  expect([Number.NaN, -1, 0.3, 7].map(clamp01)).toEqual([0, 0, 0.3, 1])
  expect([0.1, 0.2, 0.3, 0.4, 0.5].map(value => smoothstep(0.2, 0.4, value))).toEqual([
    0,
    0,
    expect.closeTo(0.5),
    1,
    1,
  ])
})

test('a slow display smooths as far as a fast one', () => {
  let value = 0
  // Twelve steps leave exp(-0.1 / 0.08) of the way in total, as one step of 0.1 s does: both reach
  // about 71.
  for (let frame = 0; frame < 12; frame++) value = approach(value, 100, 1 / 120, 0.08)
  expect(value).toBeCloseTo(approach(0, 100, 0.1, 0.08))
})

// Once around is 120, clockwise from the top left corner: 70 is 40 + 20 and then 10 back along the
// bottom, and -10 wraps to 110.
test.each([
  [0, 0, { x: 10, y: 20 }],
  [30, 4, { x: 40, y: 16 }],
  [45, 4, { x: 54, y: 25 }],
  [70, 4, { x: 40, y: 44 }],
  [110, 4, { x: 6, y: 30 }],
  [-10, 0, { x: 10, y: 30 }],
  [150, 0, { x: 40, y: 20 }],
])('%d along the frame and %d outside', (distance, outside, point) =>
  expect(pointAround({ x1: 10, y1: 20, x2: 50, y2: 40 }, distance, outside)).toEqual(point),
)

test('the lens has a hard edge, or fades out from its middle', () => {
  expect(falloffStops(0, 0.8)).toEqual([
    { position: 0, opacity: 0.8 },
    { position: 0.995, opacity: 0.8 },
    { position: 1, opacity: 0 },
  ])
  const soft = falloffStops(1, 1)
  expect(soft).toHaveLength(9)
  expect(soft[0]).toEqual({ position: 0, opacity: 1 })
  expect(soft[4]).toEqual({ position: 0.5, opacity: 0.5 })
  expect(soft[8]).toEqual({ position: 1, opacity: 0 })
})

test('letters fill from the first to the last, and upward from the baseline', () => {
  expect(fillingAt(0.24, 0)).toMatchObject({ outline: 1, level: 0, isFull: false })
  expect(fillingAt(0.72, 0)).toMatchObject({ level: 1, isFull: true })
  expect(fillingAt(0.52, 1)).toMatchObject({ outline: 1, level: 0 })
  const body = { y0: 40, y1: 100, up: true, order: 0 }
  const foot = { y0: 100, y1: 120, up: false, order: 1 }
  expect(filledPart(body, 0.2)).toEqual({ top: 70, bottom: 100 })
  expect(filledPart(body, 1)).toEqual({ top: 40, bottom: 100 })
  expect(filledPart(foot, 0.3)).toEqual({ top: 100, bottom: 100 })
  // Order 1 fills between the levels 0.3 and 0.7, so 0.5 gives half of the foot's 20.
  expect(filledPart(foot, 0.5)).toEqual({ top: 100, bottom: 110 })
})
