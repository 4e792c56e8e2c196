/*
 * Drops a name onto a rotating star and follows it with a second, colour-split stamp, a slanted
 * tag and a column of sound lettering. The landing frames are shared between the slams and the
 * shakes, so that each jolt meets its blow. Star, texts and tag sit in one layer that shakes and
 * zooms out of the scene as a whole; speed lines and halftones stay behind it, unmoved by either.
 * Each value is derived from the current frame, with random draws keyed by frame number.
 */
import { arrive, ease, inQuad, ramp, slamScale } from '../effects/curves'
import { Halftone, ImpactBurst, SpeedLines } from '../effects/patterns'
import { shakeAt, shakeTransform, sumShakes } from '../effects/shake'
import { Banner, ChromaticText, Display, Fill } from '../effects/text'
import { MONO_FONT, PALETTE, type SceneProps } from '../effects/theme'
import { random } from '../player/random'
import { useStage } from '../player/stage'
import { CARTOON_CAPS, KATAKANA, PORTUGUESE, PRODUCT } from './texts'

/** The frames in which his name lands, and in which the stamp comes and lands. */
const HIT = 5
/**
 * The stamp is also mounted from this frame on, and the wide colour split is counted from it.
 */
const STAMP = 22
/**
 * Four frames after the stamp appears; its slam and the second shake both use it.
 */
const STAMP_HIT = 26

/** His name falls onto a spinning star, then once more as a stamp. */
export function TitleSlam({ m }: SceneProps) {
  const { frame, fps, width, height, vmin, duration } = useStage()
  // The fall runs from frame 0 to 5, starting at seven times the size.
  const title = slamScale(frame, fps, m.punch, { start: 0, hit: HIT, from: 7 })
  const stamp = slamScale(frame, fps, m.punch, {
    start: STAMP,
    hit: STAMP_HIT,
    from: 2.6,
    settle: 0.12,
    spring: { damping: 15, stiffness: 320, mass: 0.7 },
  })
  // The star starts to open at the moment the name lands, as though the blow had set it off.
  const burst = arrive(frame, fps, HIT, m.punch, { damping: 12, stiffness: 180 })
  const tag = arrive(frame, fps, 30, m.punch, { damping: 14, stiffness: 200 })
  // In a scene of 84 frames the zoom runs from 70 to 84. Together with the layer's 1.04 it ends at
  // 1.144.
  const out = m.punch ? ease(frame, duration - 14, duration, [1, 1.1], inQuad) : 1
  // The split is 2.2 times as wide until frame 32, thus for the stamp's first ten frames. The draw
  // changes every three frames, and one of 0.5 gives a factor of 1: with a vmin of 1080 and m.tear
  // at 1, the split is then about 14.3 px at first and 6.5 px later.
  const jitter = (frame < STAMP + 10 ? 2.2 : 1) * (0.7 + 0.6 * random(`title-split-${Math.floor(frame / 3)}`))
  // The second shake has half the amplitude of the first and fades sooner, 16.2 px against 32.4 at
  // a vmin of 1080, so the stamp weighs less than the name.
  const shake = sumShakes(
    shakeAt(frame, { start: HIT, decay: 20, amplitude: 0.03 * vmin * m.shake, seed: 'title' }),
    shakeAt(frame, { start: STAMP_HIT, decay: 12, amplitude: 0.015 * vmin * m.shake, seed: 'stamp' }),
  )

  // The name is raised by 64 percent of its own height instead of 50, which leaves room for the
  // stamp below the middle. Without punch it fades in over 14 frames. The tag waits 0.7 of the
  // width to the left until its arrival. The sound lettering climbs from frame 36 to the end, so
  // the scene must be longer than that.
  return (
    <Fill style={{ background: PALETTE.yellow }}>
      <SpeedLines color={PALETTE.ink} line={1.6} gap={3.4} opacity={0.9} hole={0.12} speed={1.8 * m.spin} />
      <Halftone
        color={PALETTE.red}
        cell={0.028 * vmin}
        dot={0.34}
        drift={[0.6, -0.4]}
        mask="radial-gradient(circle at 100% 100%, black 22%, transparent 48%)"
      />
      <Halftone
        color={PALETTE.magenta}
        cell={0.024 * vmin}
        dot={0.3}
        drift={[-0.5, 0.5]}
        mask="radial-gradient(circle at 0% 0%, black 18%, transparent 42%)"
      />
      <Fill style={{ transform: `scale(${1.04 * out}) ${shakeTransform(shake)}` }}>
        <ImpactBurst
          size={1.4 * vmin}
          color={PALETTE.white}
          stroke={PALETTE.ink}
          strokeWidth={0.006 * vmin}
          spikes={26}
          seed="title"
          rotate={0.5 * frame}
          transform={`scale(${burst})`}
        />
        <div
          style={{
            position: 'absolute',
            left: '50%',
            top: '50%',
            transform: `translate(-50%, -64%) scale(${title})`,
            opacity: m.punch ? 1 : ease(frame, 0, 14, [0, 1]),
          }}
        >
          <Display
            size={Math.min(0.2 * vmin, 0.145 * width)}
            stroke={PALETTE.ink}
            strokeWidth={0.012 * vmin}
            shadows={[
              [0.012 * vmin, 0.012 * vmin, PALETTE.red],
              [0.024 * vmin, 0.024 * vmin, PALETTE.ink],
            ]}
            skew={-10}
            rotate={-4}
            letterSpacing="-0.04em"
          >
            {KATAKANA}
          </Display>
        </div>
        {frame >= STAMP && (
          <div
            style={{
              position: 'absolute',
              left: '50%',
              top: `calc(50% + ${0.1 * vmin}px)`,
              transform: `translateX(-50%) scale(${stamp})`,
            }}
          >
            <ChromaticText
              split={m.tear * 0.006 * vmin * jitter}
              size={Math.min(0.14 * vmin, 0.1 * width)}
              color={PALETTE.ink}
              stroke={PALETTE.white}
              strokeWidth={0.008 * vmin}
              shadows={[[0.01 * vmin, 0.01 * vmin, PALETTE.red]]}
              skew={-12}
              rotate={-3}
            >
              {PORTUGUESE}
            </ChromaticText>
          </div>
        )}
        <Banner
          color={PALETTE.yellow}
          padding={`${0.01 * vmin}px ${0.03 * vmin}px`}
          style={{
            position: 'absolute',
            left: 0.05 * vmin,
            top: 0.06 * vmin,
            transform: `translateX(${(1 - tag) * -0.7 * width}px) skewX(-12deg)`,
          }}
        >
          <Display size={0.034 * vmin} color="inherit" font={MONO_FONT} weight={700} letterSpacing="0.14em">
            {CARTOON_CAPS} ✕ {PRODUCT}
          </Display>
        </Banner>
        <Display
          vertical
          size={0.16 * vmin}
          color="transparent"
          stroke={PALETTE.ink}
          strokeWidth={0.006 * vmin}
          style={{
            position: 'absolute',
            right: 0.03 * vmin,
            top: 0,
            transform: `translateY(${ramp(frame, 36, duration, [0.95 * height, -0.45 * height])}px)`,
          }}
        >
          ドドドド
        </Display>
      </Fill>
    </Fill>
  )
}
