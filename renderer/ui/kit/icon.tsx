/** What the kit asks of an icon, and how it draws every one: at its place's size and hidden from assistive technology. */
import type { ComponentType } from 'react'

export interface IconProps {
  size?: number | string
  strokeWidth?: number
  className?: string
  'aria-hidden'?: boolean
}

/** A component, not an element: the place that shows an icon decides its size. */
export type KitIcon = ComponentType<IconProps>

/** Small icons need a line of 2 to be seen. From 16 px on, that would look heavy beside the text. */
export function Icon({ icon: Drawing, size = 14, strokeWidth, className }: IconProps & { icon: KitIcon }) {
  const lineWidth = strokeWidth ?? (Number(size) >= 16 ? 1.75 : 2)
  return <Drawing size={size} strokeWidth={lineWidth} className={className} aria-hidden />
}
