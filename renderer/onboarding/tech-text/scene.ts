/** All that changes from frame to frame, and how. Nothing here knows the page. */
import {
  type DrawnLetter,
  type GlyphState,
  letterAt,
  type PendingKick,
  springHome,
  type Typing,
  typedAt,
} from './letters'
import { approach, clamp01 } from './motion'
import type { TechTextSettings } from './settings'
import type { Box, Point, WordLayout } from './word'

export interface SelectionFrame extends Box {
  alpha: number
  /** The letter that it frames, or -1. */
  index: number
}

/** Places are CSS pixels from the container's corner, times are seconds. */
export interface Scene {
  /** Whether the user wants no motion: then only what the pointer does is answered. */
  isStill: boolean
  /** The intro begins once the fonts are there: letters that change their font while they are typed would jump. */
  fontsReady: boolean
  word: WordLayout
  letters: GlyphState[]
  pointer: Point & { isInside: boolean }
  /** The letter that is being dragged, or -1. */
  draggedIndex: number
  /** The pointer's place when the letter was taken, less the letter's offset then. */
  grab: Point
  kicks: PendingKick[]
  /** What blinks, and kicks that arrive later, go by it. It stands still for those who want no motion. */
  clock: number
  sweepClock: number
  introClock: number
  /** The intro that `introClock` belongs to. */
  intro: TechTextSettings['intro']
  /** From 0 to 1; 1 also without an intro. */
  introProgress: number
  /** Whether some place of the text is looked at, by the pointer or by the sweep, and where. */
  isLookedAt: boolean
  lens: Point
  /** How much there is of the "area" lens and of the guide lines, from 0 to 1. */
  lensStrength: number
  guidesStrength: number
  /** The letter in focus, or -1. */
  focusIndex: number
  frame: SelectionFrame
}

const INTRO_DELAY = 0.15

/** Between a letter and the frame around it. */
const FRAME_PADDING = 6

export const newScene = ({ isStill }: { isStill: boolean }): Scene => ({
  isStill,
  fontsReady: false,
  word: { size: 120, baseline: 0, left: 0, right: 0, top: 0, bottom: 0, lines: [], bands: [] },
  letters: [],
  pointer: { x: 0, y: 0, isInside: false },
  draggedIndex: -1,
  grab: { x: 0, y: 0 },
  kicks: [],
  clock: 0,
  sweepClock: 0,
  introClock: 0,
  intro: 'none',
  introProgress: 1,
  isLookedAt: false,
  lens: { x: 0, y: 0 },
  lensStrength: 0,
  guidesStrength: 0,
  focusIndex: -1,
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
  scene.draggedIndex = -1
  scene.frame.index = -1
}

const isIntroPlaying = ({ introProgress }: Scene) => introProgress < 1
const isDragging = ({ draggedIndex }: Scene) => draggedIndex >= 0

/**
 * Moves everything on by some seconds, and says whether there will be more to see. The last number that `approach` gets is how many
 * seconds a value takes for most of its way.
 */
export function advance(scene: Scene, settings: TechTextSettings, elapsed: number): boolean {
  scene.introProgress = playIntro(scene, settings, elapsed)
  if (!scene.isStill) scene.clock += elapsed
  moveLens(scene, settings, elapsed)
  startDueKicks(scene)

  const isTyping = isIntroPlaying(scene) && settings.intro === 'type'
  const typing = isTyping ? typedAt(scene.introProgress, scene.letters.length) : null
  scene.focusIndex = focusOf(scene, typing)
  const areLettersMoving = moveLetters(scene, settings, typing, elapsed)
  moveFrame(scene, settings, elapsed)

  const lensTarget = settings.reveal === 'area' && scene.isLookedAt && !isDragging(scene) ? 1 : 0
  scene.lensStrength = approach(scene.lensStrength, lensTarget, elapsed, 0.16)
  const hasGuides =
    settings.guides && !isIntroPlaying(scene) && (scene.focusIndex >= 0 || scene.lensStrength > 0.4)
  scene.guidesStrength = approach(scene.guidesStrength, hasGuides ? 1 : 0, elapsed, 0.14)

  return (
    scene.isLookedAt ||
    areLettersMoving ||
    isIntroPlaying(scene) ||
    scene.kicks.length > 0 ||
    Math.abs(scene.lensStrength - lensTarget) > 0.002 ||
    (scene.guidesStrength > 0.005 && scene.guidesStrength < 0.995) ||
    (scene.frame.alpha > 0.01 && scene.frame.alpha < 0.99)
  )
}

/** Answers how far the intro is now. Another intro than before begins anew. */
function playIntro(scene: Scene, { intro, introDuration }: TechTextSettings, elapsed: number): number {
  if (scene.intro !== intro) {
    scene.intro = intro
    scene.introClock = 0
  }
  if (intro === 'none' || scene.isStill || !scene.letters.length) return 1
  if (scene.fontsReady) scene.introClock += elapsed
  return clamp01((scene.introClock - INTRO_DELAY) / Math.max(0.3, introDuration))
}

/** Lets the lens follow the pointer, or sweep over the text while the pointer is away. */
function moveLens(scene: Scene, settings: TechTextSettings, elapsed: number) {
  const { pointer, word } = scene
  const isFree = !isIntroPlaying(scene) && !pointer.isInside && !isDragging(scene)
  const isSweeping = settings.sweep && !scene.isStill && isFree
  if (isSweeping) scene.sweepClock += elapsed * settings.speed

  const wasLookedAt = scene.isLookedAt
  scene.isLookedAt = !isIntroPlaying(scene) && (pointer.isInside || isSweeping || isDragging(scene))
  if (!scene.isLookedAt) return

  const target = isSweeping ? sweptPoint(word, scene.sweepClock) : pointer
  const time = pointer.isInside ? 0.05 : 0.22
  scene.lens = {
    x: wasLookedAt ? approach(scene.lens.x, target.x, elapsed, time) : target.x,
    y: wasLookedAt ? approach(scene.lens.y, target.y, elapsed, time) : target.y,
  }
}

const sweptPoint = ({ left, right, top, bottom }: WordLayout, clock: number): Point => ({
  x: left + (right - left) * (0.5 - 0.5 * Math.cos(0.45 * clock)),
  y: top + (bottom - top) * (0.45 + 0.1 * Math.sin(0.8 * clock)),
})

function startDueKicks(scene: Scene) {
  for (const { index, at, velocity } of scene.kicks) {
    const letter = scene.letters[index]
    if (at <= scene.clock && letter) letter.velocity.y -= velocity
  }
  scene.kicks = scene.kicks.filter(({ at }) => at > scene.clock)
}

/** The letter in focus, or -1: in the "type" intro the one at the cursor, and in others none. */
function focusOf(scene: Scene, typing: Typing | null): number {
  if (isIntroPlaying(scene)) return typing?.hasCursor ? typing.index : -1
  if (isDragging(scene)) return scene.draggedIndex
  return scene.isLookedAt ? letterAt(scene.letters, scene.word, scene.lens) : -1
}

/** Says whether any letter is still on its way, or between solid and outlined. */
function moveLetters(
  scene: Scene,
  settings: TechTextSettings,
  typing: Typing | null,
  elapsed: number,
): boolean {
  const { pointer, grab } = scene
  let isMoving = false
  for (const [index, letter] of scene.letters.entries()) {
    if (index === scene.draggedIndex) {
      letter.offset.x = approach(letter.offset.x, pointer.x - grab.x, elapsed, 0.03)
      letter.offset.y = approach(letter.offset.y, pointer.y - grab.y, elapsed, 0.03)
      letter.velocity.x = 0
      letter.velocity.y = 0
    } else if (springHome(letter, settings.bounce, elapsed)) {
      isMoving = true
    }

    letter.shown = typing ? typedPart(index, typing) : 1
    const outline = isOutlined(index, scene, settings) ? 1 : 0
    // What can't be seen yet appears as it has to be, without a change on the way.
    letter.outline = letter.shown ? approach(letter.outline, outline, elapsed, 0.09) : outline
    if (Math.abs(letter.outline - outline) < 0.002) letter.outline = outline
    else isMoving = true
  }
  return isMoving
}

/** How much of a letter has been typed, from 0 to 1. */
function typedPart(index: number, typing: Typing): number {
  if (index < typing.index) return 1
  return index === typing.index ? typing.part : 0
}

/** Letters are typed as outlines at first. Later only the one in focus shows as its outline. */
function isOutlined(index: number, scene: Scene, { reveal }: TechTextSettings): boolean {
  const { focusIndex } = scene
  if (isIntroPlaying(scene)) return focusIndex >= 0 && index >= focusIndex
  return reveal === 'letter' && index === focusIndex && !isDragging(scene)
}

/** Lets the frame glide to the letter in focus, and fade out where there is none. */
function moveFrame(scene: Scene, { selection }: TechTextSettings, elapsed: number) {
  const { frame } = scene
  const letter = selection ? scene.letters[scene.focusIndex] : undefined
  if (letter) {
    const { box, offset } = letter
    const target = {
      x1: box.x1 + offset.x - FRAME_PADDING,
      y1: box.y1 + offset.y - FRAME_PADDING,
      x2: box.x2 + offset.x + FRAME_PADDING,
      y2: box.y2 + offset.y + FRAME_PADDING,
    }
    const isSeen = frame.index >= 0 && frame.alpha >= 0.02
    const time = isDragging(scene) ? 0.02 : 0.08
    for (const edge of ['x1', 'y1', 'x2', 'y2'] as const) {
      frame[edge] = isSeen ? approach(frame[edge], target[edge], elapsed, time) : target[edge]
    }
    frame.index = scene.focusIndex
  }
  frame.alpha = approach(frame.alpha, letter ? 1 : 0, elapsed, 0.1)
}
