/** A weight on a spring that is let go at 0 and comes to rest at 1, mostly after it has swung beyond. */
export interface SpringSettings {
  /** A higher one lets it come to rest sooner, with less of a swing. */
  damping: number
  stiffness: number
  mass?: number
}

export function spring(
  frame: number,
  fps: number,
  delay: number,
  { damping, stiffness, mass = 1 }: SpringSettings,
): number {
  const t = (frame - delay) / fps
  if (t <= 0) return 0
  const decay = damping / (2 * mass)
  const square = stiffness / mass - decay ** 2
  // A spring that is damped too much to swing creeps; the formula is the same with other functions.
  const speed = Math.max(Math.sqrt(Math.abs(square)), 1e-6)
  const [cos, sin] = square < 0 ? [Math.cosh, Math.sinh] : [Math.cos, Math.sin]
  return 1 - Math.exp(-decay * t) * (cos(speed * t) + (decay / speed) * sin(speed * t))
}
