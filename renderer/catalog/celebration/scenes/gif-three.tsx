/*
 * Draws the footage inside a tilted comic panel, slides the title in from the left and lets a star
 * burst in near the end. One frame number drives it all: the entrance comes first, the star and
 * its shake begin together at `GO`, and the exit is counted back from `duration`. The scene
 * therefore has to be well longer than `GO`, or the exit would run before or across the star.
 * Reduced motion swaps in a gentler entrance and drops the exit zoom, while the closing fade to
 * white stays.
 */
import { arrive, ease, inQuad, ramp } from '../effects/curves'
import { Gif } from '../effects/footage'
import { Halftone, ImpactBurst, Scanlines, SpeedLines } from '../effects/patterns'
import { shakeAt, shakeTransform } from '../effects/shake'
import { Banner, ChromaticText, Display, Fill } from '../effects/text'
import { MONO_FONT, PALETTE, type SceneProps } from '../effects/theme'
import { useStage } from '../player/stage'
import { ENGLISH, KATAKANA, PORTUGUESE } from './texts'

/** The frame in which the star with “GO!!” comes. */
const GO = 58

/** He drives through the panel of a comic, and off. */
export function GifThree({ m }: SceneProps) {
  // The panel is placed by `width` and `height`, while strokes and most text go by `vmin`. The
  // title takes the smaller of two limits so that it fits narrow windows: at 1920 by 1080 that is
  // 0.17 * 1080, about 184 px, but at 800 by 1200 it is 0.11 * 800 = 88 px.
  const { frame, fps, width, height, vmin, duration } = useStage()
  // With punch the picture drops from 1.25 to its size within 22 frames; without it, it eases from
  // 1.08 over 30.
  const intro = m.punch ? ease(frame, 0, 22, [1.25, 1]) : ease(frame, 0, 30, [1.08, 1])
  // Multiplied with `intro` in a single scale, so it has to be 1 until the last 15 frames. In a
  // scene of 100 frames the push towards 1.12 starts at 85.
  const out = m.punch ? ease(frame, duration - 15, duration, [1, 1.12], inQuad) : 1
  // The share of the title's way in: at 0.5 and a `width` of 1000 it is still 400 px to the left
  // of its place.
  const title = arrive(frame, fps, 10, m.punch, { damping: 14, stiffness: 180 }, 18)
  // Starts at the same frame in which the star is first rendered, so the star grows from the
  // beginning of its spring.
  const go = arrive(frame, fps, GO, m.punch, { damping: 11, stiffness: 240, mass: 0.8 }, 16)
  // Shares its start with the star, which makes the whole panel seem hit by it; the dots and speed
  // lines behind don't shake.
  const shake = shakeAt(frame, { start: GO, decay: 14, amplitude: 0.02 * vmin * m.shake, seed: 'go' })

  // The star's box is tilted by 8 degrees and the words in it by -8, so they stand upright while
  // the burst behind them keeps turning. The white layer lies outside the scaled and shaken one
  // and so covers the full stage. It is due to be solid at `duration - 1`, the last frame that a
  // section of this length draws.
  return (
    <Fill style={{ background: PALETTE.paper }}>
      <Halftone color={PALETTE.red} cell={0.03 * vmin} dot={0.3} opacity={0.55} drift={[0.3, 0.5]} />
      <SpeedLines color={PALETTE.ink} opacity={0.12} hole={0.3} line={0.8} gap={6} speed={0.6 * m.spin} />
      <Fill style={{ transform: `scale(${intro * out}) ${shakeTransform(shake)}` }}>
        <Fill
          style={{
            inset: `${0.1 * height}px ${0.07 * width}px ${0.14 * height}px`,
            boxSizing: 'border-box',
            border: `${0.016 * vmin}px solid ${PALETTE.ink}`,
            background: PALETTE.ink,
            boxShadow: `${0.024 * vmin}px ${0.024 * vmin}px ${PALETTE.ink}`,
            transform: 'rotate(-2deg)',
          }}
        >
          <Gif scale={ramp(frame, 0, duration, [1.16, 1])} />
          <Scanlines lines={0.18} noise={0.08} band={false} />
        </Fill>
        <Display
          vertical
          size={0.05 * vmin}
          color={PALETTE.ink}
          letterSpacing="0.12em"
          style={{ position: 'absolute', left: 0.012 * vmin, top: 0.16 * height }}
        >
          {KATAKANA}
        </Display>
        <div
          style={{
            position: 'absolute',
            left: 0.04 * width,
            bottom: 0.05 * height,
            transform: `translateX(${(1 - title) * -0.8 * width}px)`,
          }}
        >
          <ChromaticText
            split={m.tear * 0.004 * vmin}
            size={Math.min(0.17 * vmin, 0.11 * width)}
            stroke={PALETTE.ink}
            strokeWidth={0.012 * vmin}
            shadows={[
              [0.012 * vmin, 0.012 * vmin, PALETTE.red],
              [0.024 * vmin, 0.024 * vmin, PALETTE.ink],
            ]}
            skew={-10}
            rotate={-3}
            letterSpacing="-0.04em"
          >
            {PORTUGUESE}
          </ChromaticText>
        </div>
        {frame >= GO && (
          <div
            style={{
              position: 'absolute',
              right: 0.04 * width,
              top: 0.04 * height,
              width: 0.52 * vmin,
              height: 0.52 * vmin,
              transform: `scale(${go}) rotate(8deg)`,
              transformOrigin: '70% 30%',
            }}
          >
            <ImpactBurst
              size={0.52 * vmin}
              color={PALETTE.red}
              stroke={PALETTE.ink}
              strokeWidth={0.006 * vmin}
              spikes={20}
              inner={0.72}
              seed="go"
              rotate={0.8 * frame}
            />
            <Fill
              style={{
                display: 'flex',
                flexDirection: 'column',
                alignItems: 'center',
                justifyContent: 'center',
                gap: 0.008 * vmin,
                overflow: 'visible',
                transform: 'rotate(-8deg)',
              }}
            >
              <Display size={0.032 * vmin} font={MONO_FONT} weight={700} letterSpacing="0.25em">
                STAGE 01
              </Display>
              <Display
                size={0.13 * vmin}
                stroke={PALETTE.ink}
                strokeWidth={0.008 * vmin}
                skew={-10}
                letterSpacing="-0.04em"
              >
                GO!!
              </Display>
              <Display
                size={0.05 * vmin}
                color={PALETTE.yellow}
                stroke={PALETTE.ink}
                strokeWidth={0.004 * vmin}
                skew={-10}
              >
                いくぞ!!
              </Display>
            </Fill>
          </div>
        )}
        <Banner
          color={PALETTE.paper}
          padding={`${0.008 * vmin}px ${0.03 * vmin}px`}
          style={{ position: 'absolute', left: 0.05 * vmin, top: 0.05 * vmin }}
        >
          <Display size={0.026 * vmin} color="inherit" font={MONO_FONT} weight={700} letterSpacing="0.22em">
            03 / 03 · 100 KM/H · {ENGLISH}
          </Display>
        </Banner>
      </Fill>
      <Fill
        style={{
          background: PALETTE.white,
          opacity: ease(frame, duration - 6, duration - 1, [0, 1], inQuad),
        }}
      />
    </Fill>
  )
}
