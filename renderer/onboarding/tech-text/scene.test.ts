/*
 * Runs the scene by hand, without page or canvas: letters of known size are written into it, a
 * test sets the pointer, a drag or kicks directly, lets seconds pass in frames and reads what
 * became of the letters. `begin` makes a new scene, so nothing carries over between tests. Within
 * a test each `run` goes on from where the last one stopped, so their order and lengths matter.
 */
import { expect, test } from 'vitest'
import { type DrawnLetter, kicksFrom, letterAt } from './letters'
import { advance, newScene, type Scene, setWord } from './scene'
import { DEFAULTS, type TechTextSettings } from './settings'

/** In seconds. */
const FRAME = 1 / 60

/** Letters of 20 by 30 with 10 between them, the first at 100, 100. */
function write(scene: Scene, text: string) {
  // A space makes no letter but keeps its width: in "Part of" the "o" stands at x 250, yet it is
  // the fifth in the scene's array.
  const letters = Array.from(text).flatMap((char, index): DrawnLetter[] => {
    const x = 100 + 30 * index
    // The scene only moves the letters: it needs no pictures of them.
    const sprite = { image: null as never, left: x, top: 100 }
    const box = { x1: x, y1: 100, x2: x + 20, y2: 130 }
    return char === ' ' ? [] : [{ char, index, x, box, fill: sprite, dashes: sprite }]
  })
  const right = 100 + 30 * text.length - 10
  const word = { size: 40, baseline: 130, left: 100, right, top: 100, bottom: 130, lines: [], bands: [] }
  setWord(scene, word, letters)
}

function begin(changes: Partial<TechTextSettings> = {}, { isStill = false } = {}) {
  const scene = newScene({ isStill })
  const settings = { ...DEFAULTS, ...changes }
  write(scene, settings.text)
  /** Says whether there will be more to see after these seconds. */
  const run = (seconds: number, frame = FRAME) => {
    let isMoving = false
    for (let rest = seconds; rest > 1e-6; rest -= frame) {
      isMoving = advance(scene, settings, Math.min(rest, frame))
    }
    return isMoving
  }
  return { scene, run }
}

test('a text is typed once its font is there', () => {
  const { scene, run } = begin({ intro: 'type', introDuration: 1.4 })
  const seen = () => ({
    shown: scene.letters.filter(({ shown }) => shown > 0).length,
    solid: scene.letters.filter(({ shown, outline }) => shown === 1 && outline < 0.5).length,
    focus: scene.focusIndex,
  })
  run(2)
  expect(seen()).toEqual({ shown: 0, solid: 0, focus: 0 })
  expect(scene.frame).toMatchObject({ x1: 94, y1: 94, x2: 126, y2: 136, alpha: expect.closeTo(1) })

  scene.fontsReady = true
  run(0.14)
  expect(seen()).toMatchObject({ shown: 0, focus: 0 })
  // 0.7 s on the intro's clock are (0.7 - 0.15) / 1.4 = 0.39 of the intro. At 0.143 for each
  // letter the third is being typed, and as the one in focus it is still an outline.
  run(0.56)
  expect(seen()).toEqual({ shown: 3, solid: 2, focus: 2 })
  run(0.74)
  expect(seen()).toMatchObject({ shown: 6, focus: 5 })
  // Progress is now 0.986, past the 0.93 at which the cursor leaves.
  run(0.09)
  expect(seen()).toMatchObject({ shown: 6, focus: -1 })
  // The intro ends and the sweep begins at the left edge, so the first letter takes the focus and
  // turns into its outline.
  run(0.2)
  expect(seen()).toEqual({ shown: 6, solid: 5, focus: 0 })
  expect(scene.isLookedAt).toBe(true)
})

test('without motion the text is there at once and rests until the pointer comes', () => {
  const { scene, run } = begin({ intro: 'type' }, { isStill: true })
  expect(run(FRAME)).toBe(false)
  expect(scene.letters.every(({ shown, outline }) => shown === 1 && outline === 0)).toBe(true)
  scene.pointer.x = 140
  scene.pointer.y = 110
  scene.pointer.isInside = true
  expect(run(0.5)).toBe(true)
  expect([scene.focusIndex, scene.clock]).toEqual([1, 0])
  scene.pointer.isInside = false
  expect(run(1)).toBe(false)
})

// Beside the text the reach of 28 is exclusive, above it the reach of 24 is inclusive; at equal
// distances the earlier letter wins.
test.each([
  ['in a letter', 135, 110, 1],
  ['between two, nearer to the second', 127, 110, 1],
  ['between two, as near to both', 125, 110, 0],
  ['beside the text', 73, 110, 0],
  ['too far beside it', 72, 110, -1],
  ['above it', 110, 76, 0],
  ['too far above it', 110, 75, -1],
])('the pointer %s', (_, x, y, letter) => {
  const { scene } = begin()
  expect(letterAt(scene.letters, scene.word, { x, y })).toBe(letter)
})

test.each([
  ['swings past its place', 0.4, FRAME, true],
  ['comes straight home', 0, FRAME, false],
  ['comes straight home on a slow display', 0, 0.05, false],
])('a letter that is let go %s', (_, bounce, frame, swings) => {
  // A sweep would keep the scene looked at, and `run` could never answer false.
  const { scene, run } = begin({ bounce, sweep: false })
  const letter = scene.letters[2]!
  scene.draggedIndex = 2
  scene.pointer.x = 60
  scene.pointer.y = -40
  scene.pointer.isInside = true
  run(0.5)
  // `grab` is still 0, 0, so the offset goes to the pointer's own place.
  expect(letter.offset).toEqual({ x: expect.closeTo(60), y: expect.closeTo(-40) })
  scene.draggedIndex = -1
  scene.pointer.isInside = false
  let leastX = 0
  for (let time = 0; time < 3; time += frame) {
    run(frame, frame)
    leastX = Math.min(leastX, letter.offset.x)
  }
  expect(leastX < -1).toBe(swings)
  expect(letter.offset).toEqual({ x: 0, y: 0 })
  expect(run(FRAME)).toBe(false)
})

test('a letter that stays when the text changes goes on from where it was', () => {
  const { scene } = begin({ text: 'Part of' })
  for (const { offset } of scene.letters) offset.y = 9
  scene.draggedIndex = 1
  // Letters are compared by position: "r" gives way to "s", which starts at its place, while "t"
  // is the fourth in both.
  write(scene, 'Past')
  expect(scene.letters.map(({ char, offset }) => [char, offset.y])).toEqual([
    ['P', 9],
    ['a', 9],
    ['s', 0],
    ['t', 9],
  ])
  expect(scene.draggedIndex).toBe(-1)
})

test('a kick runs through the neighbours until it is too weak or the text ends', () => {
  // From 220 the kicks fade to 136, 84.6, 52.4 and 32.5; the next, 20.2, is below the least of 30.
  const kicks = kicksFrom(1, { letterCount: 9, fontSize: 20, now: 5 })
  expect(kicks.map(({ index }) => index)).toEqual([1, 0, 2, 3, 4, 5])
  expect(kicks[4]).toEqual({ index: 4, at: expect.closeTo(5.165), velocity: expect.closeTo(52.43, 1) })

  const { scene, run } = begin({ sweep: false })
  scene.kicks = kicksFrom(0, { letterCount: 6, fontSize: 40, now: scene.clock })
  // The third letter's kick is due at 0.11 s, so that letter hasn't moved yet.
  run(0.1)
  const [first, second, third] = scene.letters.map(({ offset }) => offset.y)
  expect(first).toBeLessThan(second!)
  expect(second).toBeLessThan(0)
  expect(third).toBe(0)
  run(3)
  expect(run(FRAME)).toBe(false)
})
