/** A few words drawn as if they were selected in a design tool, letter by letter. */
import { type CSSProperties, useEffect, useLayoutEffect, useRef } from 'react'
import { cx } from '../../ui/kit'
import { type Animation, animate } from './animation'
import { DEFAULTS, type TechTextSettings } from './settings'
import styles from './tech-text.module.css'

interface TechTextProps extends Partial<TechTextSettings> {
  className?: string
  style?: CSSProperties
}

/** "inherit" would ask for the border of the element around. */
const colorOf = (value: string) => (/^\s*(inherit)?\s*$/i.test(value) ? 'currentColor' : value.trim())

export function TechText({ className, style, ...given }: TechTextProps) {
  const settings = { ...DEFAULTS, ...given }
  const container = useRef<HTMLDivElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  const latest = useRef(settings)
  const animation = useRef<Animation>(null)

  useLayoutEffect(() => {
    latest.current = settings
    animation.current?.wake()
  })
  useEffect(() => {
    const running = animate(container.current!, canvas.current!, () => latest.current)
    animation.current = running
    return running.stop
  }, [])

  return (
    <div
      ref={container}
      role="img"
      aria-label={settings.text}
      className={cx(styles.text, className)}
      style={style}
    >
      <canvas
        ref={canvas}
        style={{
          borderTopColor: colorOf(settings.color),
          borderBottomColor: colorOf(settings.accentColor),
        }}
      />
    </div>
  )
}
