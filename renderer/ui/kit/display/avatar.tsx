/**
 * A badge of initials. People are round and have their name's color everywhere; agents and projects are grey, so that
 * they are told apart before they are read.
 */
import type { ComponentProps } from 'react'
import { cx } from '../cx'
import styles from './avatar.module.css'

const PALETTE_SIZE = 5

export interface AvatarProps extends Omit<ComponentProps<'span'>, 'color' | 'children'> {
  name: string
  size?: 'xs' | 'sm' | 'md' | 'lg' | 'xl'
  /** A color of the palette, from 1 on, in place of the name's own. */
  color?: number
  kind?: 'person' | 'agent' | 'project'
  /** A dot that tells whether they are there. */
  presence?: { tone: 'success' | 'warning' | 'ghost'; label: string }
}

export function Avatar({ presence, className, style, ...avatar }: AvatarProps) {
  if (!presence) return <Initials className={className} style={style} {...avatar} />
  return (
    <span className={cx(styles.present, className)} style={style}>
      <Initials {...avatar} />
      <span
        role="img"
        aria-label={presence.label}
        title={presence.label}
        data-tone={presence.tone}
        className={styles.presence}
      />
    </span>
  )
}

function Initials({
  name,
  size = 'md',
  color,
  kind = 'person',
  className,
  style,
  ...rest
}: Omit<AvatarProps, 'presence'>) {
  const tint = (color === undefined ? sumOfCodes(name) : color - 1) % PALETTE_SIZE
  return (
    <span
      role="img"
      aria-label={name}
      title={name}
      className={cx(styles.avatar, styles[size], styles[kind], className)}
      style={{ background: kind === 'person' ? `var(--color-avatar-${tint + 1})` : undefined, ...style }}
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

/** The sum of the text's character codes: the same name has the same color on every computer. */
const sumOfCodes = (text: string) => {
  let sum = 0
  for (let i = 0; i < text.length; i++) sum += text.charCodeAt(i)
  return sum
}
