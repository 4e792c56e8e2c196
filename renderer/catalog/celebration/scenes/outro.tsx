/*
 * Slams a shout onto a white ground and then shows the credit line beneath it. The landing frame
 * ties the parts together: the shout ends its fall, the shake begins and the credit appears there.
 * The shake moves the inner layer with both texts, while the white ground outside it holds still.
 */
import { slamScale } from '../effects/curves'
import { shakeAt, shakeTransform } from '../effects/shake'
import { Banner, Display, Fill } from '../effects/text'
import { MONO_FONT, PALETTE, type SceneProps } from '../effects/theme'
import { useStage } from '../player/stage'
import { CARTOON_CAPS, PRODUCT } from './texts'

const HIT = 4

/** “Here we go!”, and who has brought it. */
export function Outro({ m }: SceneProps) {
  const { frame, fps, width, vmin } = useStage()
  // At a vmin of 1080 and with m.shake at 1, the amplitude is 21.6 px.
  const shake = shakeAt(frame, {
    start: HIT,
    decay: 12,
    amplitude: 0.02 * vmin * m.shake,
    seed: 'outro',
  })
  // The credit is hidden by opacity and not left out, so it holds its place in the column and the
  // shout doesn't jump up when it appears. The shout's size is bound by the width once that is
  // below 1.4 vmin, as on an upright stage.
  return (
    <Fill style={{ background: PALETTE.white }}>
      <Fill
        style={{
          display: 'flex',
          flexDirection: 'column',
          alignItems: 'center',
          justifyContent: 'center',
          gap: 0.03 * vmin,
          transform: shakeTransform(shake),
        }}
      >
        <div
          style={{
            transform: `scale(${slamScale(frame, fps, m.punch, { start: 0, hit: HIT, from: 5 })})`,
          }}
        >
          <Display
            size={Math.min(0.28 * vmin, 0.2 * width)}
            stroke={PALETTE.ink}
            strokeWidth={0.012 * vmin}
            shadows={[
              [0.012 * vmin, 0.012 * vmin, PALETTE.red],
              [0.024 * vmin, 0.024 * vmin, PALETTE.ink],
            ]}
            skew={-12}
            rotate={-4}
          >
            いくぞ!!
          </Display>
        </div>
        <Banner
          color={PALETTE.yellow}
          padding={`${0.01 * vmin}px ${0.03 * vmin}px`}
          style={{ opacity: frame < HIT ? 0 : 1 }}
        >
          <Display size={0.034 * vmin} color="inherit" font={MONO_FONT} weight={700} letterSpacing="0.32em">
            {PRODUCT} ✕ {CARTOON_CAPS}
          </Display>
        </Banner>
      </Fill>
    </Fill>
  )
}
