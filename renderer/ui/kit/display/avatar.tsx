/** A person or an agent as a round badge of initials. The same name has the same colour everywhere. */
import type { ComponentProps } from 'react'
import { cx } from '../cx'
import styles from './avatar.module.css'

const PALETTE_SIZE = 5

export interface AvatarProps extends Omit<ComponentProps<'span'>, 'color' | 'children'> {
  name: string
  size?: 'xs' | 'sm' | 'md' | 'lg' | 'xl'
  /** A colour of the palette, from 1 on, in place of the name's own. */
  color?: number
}

export function Avatar({ name, size = 'md', color, className, style, ...rest }: AvatarProps) {
  const tint = (color === undefined ? codeSum(name) : color - 1) % PALETTE_SIZE
  return (
    <span
      role="img"
      aria-label={name}
      title={name}
      className={cx(styles.avatar, styles[size], className)}
      style={{ background: `var(--color-avatar-${tint + 1})`, ...style }}
      {...rest}
    >
      {initials(name)}
    </span>
  )
}

/** First letters of the first and the last word; what stands around them, such as brackets, is passed over. */
export function initials(name: string): string {
  const words = name.normalize('NFC').match(/[\p{L}\p{N}]\S*/gu) ?? []
  const ends = words.length > 1 ? [words[0]!, words.at(-1)!] : words
  return ends.map(word => [...word][0]!.toUpperCase()).join('')
}

const codeSum = (text: string) => {
  let sum = 0
  for (let i = 0; i < text.length; i++) sum += text.charCodeAt(i)
  return sum
}
