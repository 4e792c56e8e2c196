/*
 * Shows the footage as if through a camera, with a recording mark, a running timecode, a speed
 * that counts up and banners that slide in from the left. Every movement is worked out from the
 * stage's frame, with no state kept between frames, so a left-out frame does no harm. The steps
 * overlap: the banners start at frame 6, the speed climbs from 12 to 48 and then gets its punch.
 * Sizes are parts of `vmin`, so the overlay keeps its proportions in windows of other sizes.
 */
import { arrive, ease, outQuad, ramp } from '../effects/curves'
import { ChromaticGif } from '../effects/footage'
import { Scanlines } from '../effects/patterns'
import { Banner, Display, Fill } from '../effects/text'
import { MONO_FONT, PALETTE, type SceneProps } from '../effects/theme'
import { useStage } from '../player/stage'
import { ENGLISH, KATAKANA } from './texts'

/** Hours and minutes stay at zero: nobody records for so long. */
export function timecode(frame: number, fps: number): string {
  const two = (value: number) => String(value).padStart(2, '0')
  // The last pair counts frames, not hundredths: at 30 fps, frame 75 gives 00:00:02:15. Both
  // arguments must be whole numbers, and seconds are not carried into minutes.
  return `00:00:${two(Math.floor(frame / fps))}:${two(frame % fps)}`
}

/** He is recorded on his way, up to 100 km/h. */
export function GifOne({ m }: SceneProps) {
  const { frame, fps, width, height, vmin, duration } = useStage()
  // Used as a share of the way in: at 0 the banners are a full `width` to the left, at 0.5 half of
  // it, at 1 in place. Their negative left margin leaves a bit beyond the edge, which covers a
  // small swing past 1.
  const bar = arrive(frame, fps, 6, m.punch, { damping: 15, stiffness: 160 })
  const speed = Math.round(ease(frame, 12, 48, [0, 100]))
  // The punch starts in frame 48, just where the count arrives at 100, and shrinks the figure from
  // 1.3 to its normal size by frame 56.
  const speedPunch = m.punch ? ease(frame, 48, 56, [1.3, 1], outQuad) : 1
  // Bright for 12 frames, then dimmed for 12; the dot falls to an opacity of 0.15 and doesn't
  // vanish.
  const recording = Math.floor(frame / 12) % 2 === 0
  const dot = <span style={{ color: PALETTE.red }}>·</span>

  // The sine lets the colour split breathe between half and one and a half times its base: at a
  // `vmin` of 1000, between 3 and 9 px. `m.tear` at 0 closes it altogether. The zoom and the
  // rising column of outlined characters are spread over the whole `duration`, so a longer scene
  // makes them slower.
  return (
    <Fill style={{ background: PALETTE.black }}>
      <ChromaticGif
        scale={ramp(frame, 0, duration, [1, 1.14])}
        split={m.tear * 0.006 * vmin * (1 + 0.5 * Math.sin(frame / 5))}
      />
      <Scanlines lines={0.26} noise={0.12} />
      <Fill
        style={{ background: 'radial-gradient(ellipse at center, transparent 58%, rgb(0 0 0 / 0.45))' }}
      />
      <div
        style={{
          position: 'absolute',
          left: 0.05 * vmin,
          top: 0.05 * vmin,
          display: 'flex',
          alignItems: 'center',
          gap: 0.015 * vmin,
        }}
      >
        <div
          style={{
            width: 0.022 * vmin,
            height: 0.022 * vmin,
            borderRadius: '50%',
            background: PALETTE.red,
            opacity: recording ? 1 : 0.15,
          }}
        />
        <Display
          size={0.03 * vmin}
          font={MONO_FONT}
          weight={700}
          letterSpacing="0.14em"
          shadows={[[0.003 * vmin, 0.003 * vmin, PALETTE.ink]]}
        >
          REC {timecode(frame, fps)}
        </Display>
      </div>
      <Display
        vertical
        size={0.14 * vmin}
        color="transparent"
        stroke={PALETTE.white}
        strokeWidth={0.005 * vmin}
        style={{
          position: 'absolute',
          right: 0.02 * vmin,
          top: 0,
          opacity: 0.6,
          transform: `translateY(${ramp(frame, 0, duration, [0.9 * height, -0.5 * height])}px)`,
        }}
      >
        ゴゴゴゴ
      </Display>
      <div
        style={{
          position: 'absolute',
          right: 0.05 * vmin,
          top: 0.04 * vmin,
          transform: `scale(${speedPunch})`,
          transformOrigin: 'right',
        }}
      >
        <Display
          size={0.13 * vmin}
          color={PALETTE.yellow}
          stroke={PALETTE.ink}
          strokeWidth={0.009 * vmin}
          shadows={[
            [0.009 * vmin, 0.009 * vmin, PALETTE.red],
            [0.018 * vmin, 0.018 * vmin, PALETTE.ink],
          ]}
          skew={-10}
          letterSpacing="-0.05em"
          caps={false}
          style={{ textAlign: 'right' }}
        >
          {speed}
          <span style={{ fontSize: '0.38em', letterSpacing: 0, marginLeft: '0.32em' }}>km/h</span>
        </Display>
      </div>
      <div
        style={{
          position: 'absolute',
          left: 0,
          bottom: 0.09 * vmin,
          display: 'flex',
          flexDirection: 'column',
          alignItems: 'flex-start',
          transform: `translateX(${(1 - bar) * -width}px)`,
        }}
      >
        <Banner
          padding={`${0.014 * vmin}px ${0.04 * vmin}px ${0.014 * vmin}px ${0.09 * vmin}px`}
          style={{ marginLeft: -0.05 * vmin }}
        >
          <Display size={0.05 * vmin} letterSpacing="-0.01em">
            {ENGLISH} {dot} {KATAKANA} {dot} 100 km/h
          </Display>
        </Banner>
        <Banner
          background={PALETTE.red}
          padding={`${0.006 * vmin}px ${0.03 * vmin}px ${0.006 * vmin}px ${0.09 * vmin}px`}
          style={{ marginLeft: -0.05 * vmin }}
        >
          <Display size={0.024 * vmin} font={MONO_FONT} weight={700} letterSpacing="0.2em">
            SCENE 01 · 1958×976 · LOOP 5.64 S
          </Display>
        </Banner>
      </div>
    </Fill>
  )
}
