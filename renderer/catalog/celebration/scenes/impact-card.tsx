/*
 * Presents a project's name on a dark slanted card that slides in over two counter-rotating stars,
 * with a stamp landing on it later. The frame number drives separate movements for stars, card,
 * stamp and exit, while two shakes are added into one and applied to the whole moving layer. The
 * halftone and the yellow ground lie outside that layer and take no part in the shake or the exit
 * zoom. The name is trimmed first, then measured to choose its type size.
 */
import { arrive, ease, inQuad, lerp, ramp, slamScale } from '../effects/curves'
import { Halftone, ImpactBurst } from '../effects/patterns'
import { shakeAt, shakeTransform, sumShakes } from '../effects/shake'
import { Banner, Display, Fill } from '../effects/text'
import { MONO_FONT, PALETTE, type SceneProps } from '../effects/theme'
import { useStage } from '../player/stage'

/** The frames in which the stamp comes, and in which it lands. */
const STAMP = 44
/**
 * The slam ends and the second shake starts on this one frame; were they to differ, the jolt would
 * come apart from the blow.
 */
const STAMP_HIT = 48

/** Long names are set smaller, down to where they wrap instead. */
export function nameSize(name: string, width: number, vmin: number): number {
  // Spreading counts code points, so a simple emoji is one glyph and not two. An empty name counts
  // as one, which keeps the divisor above zero.
  const glyphs = Math.max(1, [...name].length)
  // A glyph is taken to be 0.64 of the type size wide, and the line may fill 0.76 of the width. At
  // 1920 by 1080, 10 glyphs would allow 228 px and are held to 183.6, 20 get 114, and 40 would get
  // 57 but stay at 75.6 and wrap.
  return Math.max(0.07 * vmin, Math.min(0.17 * vmin, (0.76 * width) / (glyphs * 0.64)))
}

/** The new project's name, as loud as a name can be. */
export function ImpactCard({ m, projectName }: SceneProps & { projectName: string }) {
  const { frame, fps, width, vmin, duration } = useStage()
  // Spaces around the name would otherwise count as glyphs and make it smaller.
  const name = projectName.trim()
  // The arrival is mapped onto 0.2 to 1, so the stars start at a fifth of their size rather than
  // from nothing.
  const burst = lerp(arrive(frame, fps, 0, m.punch, { damping: 11, stiffness: 150, mass: 1 }, 20), 0.2, 1)
  // The card starts four frames after the stars. At 0 it is one full width to the left, at 0.5
  // half a width, and at 1 in its place.
  const card = arrive(frame, fps, 4, m.punch, { damping: 13, stiffness: 170 }, 18)
  const stamp = slamScale(frame, fps, m.punch, {
    start: STAMP,
    hit: STAMP_HIT,
    from: 3,
    settle: 0.14,
    spring: { damping: 14, stiffness: 300, mass: 0.7 },
  })
  // The zoom takes up the last 12 frames and is multiplied by the layer's standing 1.04, to end at
  // about 1.113. Without punch the factor stays 1.
  const out = m.punch ? ease(frame, duration - 12, duration, [1, 1.07], inQuad) : 1
  // With a vmin of 1080 and m.shake at 1, the amplitudes are 37.8 px for the opening and 21.6 px
  // for the stamp. Different seeds keep the second from repeating the first, and m.shake at 0
  // brings both amplitudes to zero.
  const shake = sumShakes(
    shakeAt(frame, { decay: 22, amplitude: 0.035 * vmin * m.shake, seed: 'impact' }),
    shakeAt(frame, {
      start: STAMP_HIT,
      decay: 12,
      amplitude: 0.02 * vmin * m.shake,
      seed: 'impact-stamp',
    }),
  )

  // The layer's extra 4 percent leaves 38.4 px to spare at each side of a 1920 px stage while it
  // shakes. The two rows of sound lettering cross in opposite directions over the full duration,
  // whatever m says. A name at the smallest size has room for about eight lines before the height
  // limit cuts it off. The stamp is not mounted before its first frame, so its oversized start
  // can't be seen early.
  return (
    <Fill style={{ background: PALETTE.yellow }}>
      <Halftone
        color={PALETTE.ink}
        cell={0.03 * vmin}
        dot={0.3}
        opacity={0.5}
        drift={[0.4, 0.4]}
        mask="linear-gradient(135deg, black 30%, transparent 60%)"
      />
      <Fill style={{ transform: `scale(${1.04 * out}) ${shakeTransform(shake)}` }}>
        <ImpactBurst
          size={1.9 * vmin}
          color={PALETTE.red}
          stroke={PALETTE.ink}
          strokeWidth={0.007 * vmin}
          spikes={30}
          inner={0.55}
          jitter={0.5}
          seed="impact-red"
          rotate={0.35 * frame}
          transform={`scale(${burst})`}
        />
        <ImpactBurst
          size={1.15 * vmin}
          color={PALETTE.white}
          spikes={18}
          inner={0.68}
          jitter={0.4}
          seed="impact-white"
          rotate={-0.5 * frame}
          transform={`scale(${burst})`}
        />
        <div
          style={{
            position: 'absolute',
            left: 0,
            top: -0.03 * vmin,
            transform: `translateX(${ramp(frame, 0, duration, [0.55 * width, -1.15 * width])}px)`,
          }}
        >
          <Display
            size={0.34 * vmin}
            color={PALETTE.ink}
            stroke={PALETTE.white}
            strokeWidth={0.012 * vmin}
            skew={-14}
            letterSpacing="-0.08em"
          >
            ドドドドドド
          </Display>
        </div>
        <div
          style={{
            position: 'absolute',
            left: 0,
            bottom: -0.03 * vmin,
            transform: `translateX(${ramp(frame, 0, duration, [-0.95 * width, 0.5 * width])}px)`,
          }}
        >
          <Display
            size={0.26 * vmin}
            color={PALETTE.red}
            stroke={PALETTE.ink}
            strokeWidth={0.01 * vmin}
            skew={-14}
            letterSpacing="-0.06em"
          >
            ゴゴゴゴゴ
          </Display>
        </div>
        <div
          style={{
            position: 'absolute',
            inset: 0,
            display: 'grid',
            placeItems: 'center',
            transform: `translateX(${(1 - card) * -width}px) rotate(-3deg)`,
          }}
        >
          <div
            style={{
              position: 'relative',
              boxSizing: 'border-box',
              maxWidth: 0.84 * width,
              padding: `${0.035 * vmin}px ${0.07 * vmin}px`,
              background: PALETTE.ink,
              boxShadow: `${0.016 * vmin}px ${0.016 * vmin}px ${PALETTE.red}, ${0.032 * vmin}px ${0.032 * vmin}px ${PALETTE.ink}`,
              transform: 'skewX(-12deg)',
            }}
          >
            <div
              style={{
                position: 'absolute',
                left: 0.03 * vmin,
                top: -0.028 * vmin,
                padding: `${0.006 * vmin}px ${0.02 * vmin}px`,
                background: PALETTE.red,
              }}
            >
              <Display size={0.03 * vmin} font={MONO_FONT} weight={700} letterSpacing="0.3em">
                PROJECT
              </Display>
            </div>
            <Display
              size={nameSize(name, width, vmin)}
              letterSpacing="-0.03em"
              lineHeight={0.98}
              style={{
                maxHeight: 0.6 * vmin,
                overflow: 'hidden',
                overflowWrap: 'anywhere',
                textAlign: 'center',
                whiteSpace: 'normal',
              }}
            >
              {name}
            </Display>
          </div>
        </div>
        {frame >= STAMP && (
          <div
            style={{
              position: 'absolute',
              right: 0.07 * vmin,
              bottom: 0.12 * vmin,
              transform: `rotate(-12deg) scale(${stamp})`,
            }}
          >
            <Banner
              background={PALETTE.white}
              padding={`${0.012 * vmin}px ${0.035 * vmin}px`}
              style={{ boxShadow: `${0.012 * vmin}px ${0.012 * vmin}px ${PALETTE.ink}` }}
            >
              <Display
                size={0.07 * vmin}
                color={PALETTE.red}
                stroke={PALETTE.ink}
                strokeWidth={0.005 * vmin}
                caps={false}
              >
                100 km/h
              </Display>
            </Banner>
          </div>
        )}
      </Fill>
    </Fill>
  )
}
