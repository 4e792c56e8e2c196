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

/** The color is set as that of a border, for which "inherit" wouldn't mean the text's color. */
const colorOf = (value: string) => (/^\s*(inherit)?\s*$/i.test(value) ? 'currentColor' : value.trim())

export function TechText({ className, style, ...changedSettings }: TechTextProps) {
  const settings = { ...DEFAULTS, ...changedSettings }
  const container = useRef<HTMLDivElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  const latestSettings = useRef(settings)
  const animation = useRef<Animation>(null)

  useLayoutEffect(() => {
    latestSettings.current = settings
    animation.current?.wake()
  })
  useEffect(() => {
    const running = animate(container.current!, canvas.current!, () => latestSettings.current)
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
