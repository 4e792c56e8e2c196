/** All that changes from frame to frame, and how. Nothing here knows the page. */
import { type DrawnLetter, type GlyphState, letterAt, type PendingKick, springHome, typedAt } from './letters'
import { approach, clamp01 } from './motion'
import type { TechTextSettings } from './settings'
import type { Box, Point, WordLayout } from './word'

export interface SelectionFrame extends Box {
  alpha: number
  /** The letter that it frames, or -1. */
  index: number
}

export interface Scene {
  /** The user wants no motion: only what the pointer does is answered. */
  still: boolean
  fontsReady: boolean
  word: WordLayout
  letters: GlyphState[]
  pointer: Point & { inside: boolean }
  /** The letter that is being dragged, or -1, and where it was taken. */
  dragged: number
  grab: Point
  kicks: PendingKick[]
  sweepClock: number
  pulse: number
  introClock: number
  intro: TechTextSettings['intro']
  /** How far the intro is; 1 without one. */
  progress: number
  /** Whether something is looked at: by the pointer, or by the sweep. */
  active: boolean
  /** Where. */
  lens: Point
  /** How much there is of the "area" lens, and of the guide lines. */
  presence: number
  guides: number
  /** The letter in focus, or -1. */
  focus: number
  frame: SelectionFrame
}

const INTRO_DELAY = 0.15

export const newScene = (still: boolean): Scene => ({
  still,
  fontsReady: false,
  word: { size: 120, baseline: 0, left: 0, right: 0, top: 0, bottom: 0, lines: [], bands: [] },
  letters: [],
  pointer: { x: 0, y: 0, inside: false },
  dragged: -1,
  grab: { x: 0, y: 0 },
  kicks: [],
  sweepClock: 0,
  pulse: 0,
  introClock: 0,
  intro: 'none',
  progress: 1,
  active: false,
  lens: { x: 0, y: 0 },
  presence: 0,
  guides: 0,
  focus: -1,
  frame: { x1: 0, y1: 0, x2: 0, y2: 0, alpha: 0, index: -1 },
})

/** Puts a text in the place of the one before. A letter that stays the same one goes on from where it was. */
export function setWord(scene: Scene, word: WordLayout, letters: readonly DrawnLetter[]) {
  scene.letters = letters.map((letter, index) => {
    const before = scene.letters[index]
    const offset = before?.char === letter.char ? before.offset : { x: 0, y: 0 }
    const velocity = { x: 0, y: 0 }
    return { ...letter, offset, velocity, outline: 0, shown: 1, cells: null, assembled: 0 }
  })
  scene.word = word
  scene.dragged = -1
  scene.frame.index = -1
}

/** Moves everything on by some seconds, and says whether there will be more to see. */
export function advance(scene: Scene, settings: TechTextSettings, elapsed: number): boolean {
  const { letters, word, pointer, frame } = scene
  scene.progress = playIntro(scene, settings, elapsed)
  const playing = scene.progress < 1
  const dragging = scene.dragged >= 0

  const sweeping = settings.sweep && !scene.still && !playing && !pointer.inside && !dragging
  if (sweeping) scene.sweepClock += elapsed * settings.speed
  if (!scene.still) scene.pulse += elapsed
  const active = !playing && (pointer.inside || sweeping || dragging)
  if (active) {
    const target = sweeping ? sweptPoint(word, scene.sweepClock) : pointer
    const time = pointer.inside ? 0.05 : 0.22
    scene.lens = {
      x: scene.active ? approach(scene.lens.x, target.x, elapsed, time) : target.x,
      y: scene.active ? approach(scene.lens.y, target.y, elapsed, time) : target.y,
    }
  }
  scene.active = active

  for (const { index, at, velocity } of scene.kicks) {
    if (at <= scene.pulse && letters[index]) letters[index].velocity.y -= velocity
  }
  scene.kicks = scene.kicks.filter(({ at }) => at > scene.pulse)

  const typed = playing && settings.intro === 'type' ? typedAt(scene.progress, letters.length) : null
  const cursor = typed?.cursor ? typed.at : -1
  if (playing) scene.focus = cursor
  else if (dragging) scene.focus = scene.dragged
  else scene.focus = active ? letterAt(letters, word, scene.lens) : -1

  let moving = false
  for (const [index, letter] of letters.entries()) {
    if (index === scene.dragged) {
      letter.offset.x = approach(letter.offset.x, pointer.x - scene.grab.x, elapsed, 0.03)
      letter.offset.y = approach(letter.offset.y, pointer.y - scene.grab.y, elapsed, 0.03)
      letter.velocity.x = letter.velocity.y = 0
    } else if (springHome(letter, settings.bounce, elapsed)) {
      moving = true
    }

    letter.shown = !typed || index < typed.at ? 1 : index > typed.at ? 0 : typed.part
    const outlined = playing
      ? cursor >= 0 && index >= cursor
      : settings.reveal === 'letter' && index === scene.focus && !dragging
    const outline = outlined ? 1 : 0
    letter.outline = letter.shown ? approach(letter.outline, outline, elapsed, 0.09) : outline
    if (Math.abs(letter.outline - outline) < 0.002) letter.outline = outline
    else moving = true
  }

  const framed = settings.selection ? letters[scene.focus] : undefined
  if (framed) {
    const { box, offset } = framed
    const target = {
      x1: box.x1 + offset.x - 6,
      y1: box.y1 + offset.y - 6,
      x2: box.x2 + offset.x + 6,
      y2: box.y2 + offset.y + 6,
    }
    if (frame.index < 0 || frame.alpha < 0.02) Object.assign(frame, target)
    for (const edge of ['x1', 'y1', 'x2', 'y2'] as const) {
      frame[edge] = approach(frame[edge], target[edge], elapsed, dragging ? 0.02 : 0.08)
    }
    frame.index = scene.focus
  }
  frame.alpha = approach(frame.alpha, framed ? 1 : 0, elapsed, 0.1)

  const present = settings.reveal === 'area' && active && !dragging ? 1 : 0
  scene.presence = approach(scene.presence, present, elapsed, 0.16)
  const guided = settings.guides && !playing && (scene.focus >= 0 || scene.presence > 0.4)
  scene.guides = approach(scene.guides, guided ? 1 : 0, elapsed, 0.14)

  return (
    active ||
    moving ||
    playing ||
    scene.kicks.length > 0 ||
    Math.abs(scene.presence - present) > 0.002 ||
    (scene.guides > 0.005 && scene.guides < 0.995) ||
    (frame.alpha > 0.01 && frame.alpha < 0.99)
  )
}

function playIntro(scene: Scene, { intro, introDuration }: TechTextSettings, elapsed: number): number {
  if (scene.intro !== intro) {
    scene.intro = intro
    scene.introClock = 0
  }
  if (intro === 'none' || scene.still || !scene.letters.length) return 1
  // Letters that change their font while they are typed would jump.
  if (scene.fontsReady) scene.introClock += elapsed
  return clamp01((scene.introClock - INTRO_DELAY) / Math.max(0.3, introDuration))
}

const sweptPoint = ({ left, right, top, bottom }: WordLayout, clock: number): Point => ({
  x: left + (right - left) * (0.5 - 0.5 * Math.cos(0.45 * clock)),
  y: top + (bottom - top) * (0.45 + 0.1 * Math.sin(0.8 * clock)),
})
