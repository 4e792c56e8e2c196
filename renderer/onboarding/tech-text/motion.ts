/** The arithmetic of everything that moves: smoothing, easing, and chance that is the same each time. */

/** Moves a value towards its target, as far whether the time passes in one step or in many. */
export const approach = (current: number, target: number, elapsed: number, time: number) =>
  current + (target - current) * (1 - Math.exp(-elapsed / time))

export const clamp01 = (value: number) => Math.min(1, Math.max(0, Number(value) || 0))

export function smoothstep(from: number, to: number, value: number): number {
  const t = clamp01((value - from) / (to - from))
  return t * t * (3 - 2 * t)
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
