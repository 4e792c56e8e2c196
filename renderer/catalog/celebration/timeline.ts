/** Which scene comes when, and how loud the song is. */

export const FPS = 30

/** The number of frames in so many seconds. */
export const sec = (seconds: number) => Math.round(seconds * FPS)

/** The scenes with their lengths in seconds. */
const PLAN = [
  ['cold-open', 1.2],
  ['title-slam', 2.8],
  ['gif-1', 5.6],
  ['glitch-1', 0.8],
  ['impact-card', 3.2],
  ['gif-2', 5.6],
  ['glitch-2', 0.8],
  ['countdown', 3],
  ['gif-3', 4.5],
  ['outro', 1.5],
] as const

export type SceneId = (typeof PLAN)[number][0]

let begins = 0
export const SCENES = PLAN.map(([id, seconds]) => {
  const from = begins
  const duration = sec(seconds)
  begins += duration
  return { id, from, duration }
})

export const DURATION_IN_FRAMES = begins

export function scene(id: SceneId) {
  const found = SCENES.find(each => each.id === id)
  if (!found) throw new Error(`Unknown scene: ${id}`)
  return found
}

const MUSIC_FADE_IN_FRAMES = sec(0.4)
const MUSIC_FADE_OUT_FRAMES = sec(2.5)

export const musicVolumeAt = (frame: number) =>
  Math.max(0, Math.min(1, frame / MUSIC_FADE_IN_FRAMES, (DURATION_IN_FRAMES - frame) / MUSIC_FADE_OUT_FRAMES))
