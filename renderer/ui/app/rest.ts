/**
 * What moves all the time, such as spinners, takes one small step a second while nobody does anything in the window: a
 * stage may work all night, and every frame that is drawn costs the computer something.
 */
const AWAY_AFTER_MS = 60_000
const TICK_MS = 1000
/** How far an animation goes on at each tick: a twelfth of a spinner's turn. */
const STEP_MS = 1000 / 12
const INPUTS = ['pointermove', 'pointerdown', 'keydown', 'wheel', 'focus']

/** The function that it returns ends it, and lets everything move again. */
export function restWhileAway(awayMs = AWAY_AFTER_MS, tickMs = TICK_MS): () => void {
  const slowed = new WeakSet<Animation>()
  let lastInput = performance.now()
  let isResting = false

  /** At each tick: halts what moves, and moves it on by one step. */
  const slowDown = () => {
    if (document.hidden || performance.now() - lastInput < awayMs) return
    isResting = true
    for (const animation of document.getAnimations()) {
      if (animation.effect?.getTiming().iterations !== Number.POSITIVE_INFINITY) continue
      if (animation.playState === 'running') {
        animation.pause()
        slowed.add(animation)
      }
      if (slowed.has(animation)) animation.currentTime = Number(animation.currentTime) + STEP_MS
    }
  }

  const wakeUp = () => {
    lastInput = performance.now()
    if (!isResting) return
    isResting = false
    for (const animation of document.getAnimations()) {
      if (slowed.delete(animation) && animation.playState === 'paused') animation.play()
    }
  }

  const controller = new AbortController()
  for (const input of INPUTS) {
    window.addEventListener(input, wakeUp, { capture: true, passive: true, signal: controller.signal })
  }
  const timer = setInterval(slowDown, tickMs)
  return () => {
    clearInterval(timer)
    controller.abort()
    wakeUp()
  }
}
