/** A small picture of a logo of the user’s own, on a ground on which it can be seen. */
import { useMemo } from 'react'
import type { PickedLogo } from '../../../../main/stages/design/identity/records'
import { cx } from '../../../ui/kit'
import { svgUrl } from '../svg-url'
import styles from './brand.module.css'
import { isAllWhite } from './grounds'

interface LogoTileProps {
  logo: PickedLogo
  /** Whether it is the logo for dark backgrounds. */
  dark?: boolean
  alt: string
}

export function LogoTile({ logo, dark = false, alt }: LogoTileProps) {
  const src = useMemo(() => svgUrl(logo.svg), [logo.svg])
  return (
    <span title={logo.fileName} className={cx(styles.tile, (dark || isAllWhite(logo.colors)) && styles.dark)}>
      <img src={src} alt={alt} draggable={false} />
    </span>
  )
}
