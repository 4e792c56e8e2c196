/*
 * Builds the opening picture from the frame number: a thin white line sweeps in from the left, a
 * red one from the right, and the caption is typed below. Then `open` swells the white line over
 * the dark while it fades the red line and the caption. A white layer on top ends the scene.
 */
import { ease, inQuad, ramp } from '../effects/curves'
import { Display, Fill } from '../effects/text'
import { MONO_FONT, PALETTE, type SceneProps } from '../effects/theme'
import { useStage } from '../player/stage'
import { CAPTION } from './texts'

/** A white slash through the dark, a caption that types itself, and light. */
export function ColdOpen({ m }: SceneProps) {
  const { frame, height, vmin, duration } = useStage()
  const open = ease(frame, 27, 32, [0, 1], inQuad)
  const shown = Math.round(ramp(frame, 8, 26, [0, CAPTION.length]))
  const cursor = Math.floor(frame / 4) % 2 === 0
  // With flicker the white cuts in for the last 4 frames; without it, it fades in. In a scene of
  // 60 frames that is a cut at frame 56, or a fade from 50 to 57.
  const flash = m.flicker ? Number(frame >= duration - 4) : ramp(frame, duration - 10, duration - 3, [0, 1])
  // On a stage of 1600 by 1000 the slash grows from 4 px to 2604 px, enough to hide the dark
  // although it is tilted.
  const thickness = 0.004 * vmin + open * height * 2.6

  return (
    <Fill style={{ background: PALETTE.black }}>
      <div
        style={{
          position: 'absolute',
          left: '-30%',
          width: '160%',
          top: `calc(50% - ${thickness / 2}px)`,
          height: thickness,
          transform: 'rotate(-7deg)',
        }}
      >
        <Fill
          style={{
            background: PALETTE.white,
            transform: `scaleX(${ease(frame, 4, 14, [0, 1])})`,
            transformOrigin: 'left',
          }}
        />
      </div>
      <div
        style={{
          position: 'absolute',
          right: '-30%',
          width: '160%',
          top: `calc(50% + ${0.06 * vmin}px)`,
          height: 0.003 * vmin,
          transform: 'rotate(-7deg)',
          opacity: 1 - open,
        }}
      >
        <Fill
          style={{
            background: PALETTE.red,
            transform: `scaleX(${ease(frame, 15, 22, [0, 1])})`,
            transformOrigin: 'right',
          }}
        />
      </div>
      <Display
        size={0.026 * vmin}
        font={MONO_FONT}
        weight={600}
        letterSpacing="0.22em"
        caps={false}
        style={{ position: 'absolute', left: 0.06 * vmin, bottom: 0.06 * vmin, opacity: 1 - open }}
      >
        {[...CAPTION].slice(0, shown).join('')}
        {cursor && <span style={{ color: PALETTE.red }}>▍</span>}
      </Display>
      <Fill style={{ background: PALETTE.white, opacity: flash }} />
    </Fill>
  )
}
