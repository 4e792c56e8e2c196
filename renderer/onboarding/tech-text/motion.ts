/** The arithmetic of everything that moves: smoothing, easing, and chance that is the same each time. */

/**
 * Moves a value towards its target: nearly two thirds of the way in `time`, as much of the rest in the same time again, and so
 * on. It gets as far whether `elapsed` passes in one step or in many.
 */
export const approach = (current: number, target: number, elapsed: number, time: number) =>
  current + (target - current) * (1 - Math.exp(-elapsed / time))

/** The value itself between 0 and 1, else the nearer of the two. What is no number becomes 0. */
export const clamp01 = (value: number) => Math.min(1, Math.max(0, Number(value) || 0))

/** 0 up to `from`, 1 beyond `to`, and a soft curve between them. */
export function smoothstep(from: number, to: number, value: number): number {
  const part = clamp01((value - from) / (to - from))
  return part * part * (3 - 2 * part)
}

/** A number from 0 to 1 (never 1) that looks like chance and follows from the seeds. */
export function noise(...seeds: number[]): number {
  let hash = 0x811c9dc5
  for (const seed of seeds) {
    hash = Math.imul(hash ^ seed, 0x01000193)
    hash ^= hash >>> 13
    hash = Math.imul(hash, 0x5bd1e995)
    hash ^= hash >>> 15
  }
  return (hash >>> 0) / 2 ** 32
}

/** "+12", "−3", "0". */
export function signed(value: number): string {
  const whole = Math.round(value)
  if (whole === 0) return '0'
  return whole > 0 ? `+${whole}` : `−${-whole}`
}
