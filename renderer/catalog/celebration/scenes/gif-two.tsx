/*
 * Draws the same footage twice, side by side and mirrored, and opens a gap between the halves in
 * which a vertical name scrolls. One value, the gutter, is worked out per frame from an opening
 * and a closing movement; it pushes both panels apart and sets the width of the strip and its
 * lettering. The colour beats and the pulse are also derived from the frame number, so no state is
 * kept between frames. Panels are painted first, then strip, speed lines, marquee and banner, each
 * above the one before.
 */
import { arrive } from '../effects/curves'
import { Gif } from '../effects/footage'
import { SpeedLines } from '../effects/patterns'
import { Banner, Display, Fill } from '../effects/text'
import { MONO_FONT, PALETTE, type SceneProps } from '../effects/theme'
import { useStage } from '../player/stage'
import { ENGLISH, KATAKANA, PORTUGUESE } from './texts'

/** Every so many frames, the picture jumps a little. */
const PULSE = 25
/** The frames from which it is in colour, and for how many. */
const COLOR_BEATS = [48, 108]
const COLOR_FRAMES = 6
/**
 * Each text brings its own trailing dot, so the line can be repeated end to end without a bare
 * seam.
 */
const MARQUEE = [PORTUGUESE, ENGLISH, KATAKANA, '100 KM/H'].map(text => `${text} · `).join('')

/** Two of him in two colours, who part for his name. */
export function GifTwo({ m }: SceneProps) {
  const { frame, fps, vmin } = useStage()
  const open = arrive(frame, fps, 24, m.punch, { damping: 12, stiffness: 120 }, 20)
  // The gap begins to shut at frame 118. Both movements take their strength from m.punch, and
  // their difference is what counts below.
  const close = arrive(frame, fps, 118, m.punch, { damping: 14, stiffness: 140 }, 20)
  // With open at 1, close at 0 and a vmin of 1080, this is 172.8 px; once both stand at 1 it is
  // back to 0.
  const parted = (open - close) * 0.16 * vmin
  // A gap of a pixel or less, or a negative one when close runs ahead of open, counts as none. The
  // strip is then left out, and its width and text size can't go below zero.
  const gutter = parted > 1 ? parted : 0
  // The end is exclusive: colour shows in frames 48 to 53 and 108 to 113.
  const inColor = COLOR_BEATS.some(beat => frame >= beat && frame < beat + COLOR_FRAMES)
  // The jump comes at once and dies away over six frames. With m.punch at 1, frame 50 gives 1.025,
  // frame 53 gives 1.0125, and frames 56 to 74 give 1.
  const pulse = 1 + m.punch * 0.025 * Math.max(0, 1 - (frame % PULSE) / 6)

  // Each half moves by half the gutter, 86.4 px of 172.8, so the strip fits exactly between them.
  // The isolation keeps the blend modes within the panel: multiply turns the greys' light parts
  // yellow, then screen lifts the dark parts to red. Both tints are left out on the colour beats.
  const panel = (side: 'left' | 'right') => (
    <Fill
      style={{
        [side === 'left' ? 'right' : 'left']: '50%',
        isolation: 'isolate',
        background: PALETTE.black,
        transform: `translateX(${((side === 'left' ? -1 : 1) * gutter) / 2}px)`,
      }}
    >
      <Gif
        mirror={side === 'right'}
        scale={1.08 * pulse}
        filter={inColor ? 'contrast(1.15) saturate(1.3)' : 'grayscale(1) contrast(1.4)'}
      />
      {!inColor && (
        <>
          <Fill style={{ background: PALETTE.yellow, mixBlendMode: 'multiply' }} />
          <Fill style={{ background: PALETTE.red, mixBlendMode: 'screen' }} />
        </>
      )}
      <Fill
        style={{
          background: `linear-gradient(to ${side === 'left' ? 'right' : 'left'}, rgb(0 0 0 / 0.55), transparent 35%)`,
        }}
      />
    </Fill>
  )
  // The side serves as the style's key, which pins the line to that inner edge of the strip.
  const rule = (side: 'left' | 'right') => (
    <div
      style={{
        position: 'absolute',
        top: 0,
        bottom: 0,
        [side]: 0,
        width: 0.006 * vmin,
        background: PALETTE.red,
      }}
    />
  )

  // The vertical name starts over after 1.4 vmin, about every 117 frames. The marquee has no such
  // wrap: it moves 0.018 vmin a frame, 19.4 px at 1080, so its three repeats must outlast the
  // scene.
  return (
    <Fill style={{ background: PALETTE.black }}>
      {panel('left')}
      {panel('right')}
      {gutter > 0 && (
        <Fill
          style={{
            left: `calc(50% - ${gutter / 2}px)`,
            right: 'auto',
            width: gutter,
            background: PALETTE.black,
          }}
        >
          {rule('left')}
          {rule('right')}
          <Fill style={{ bottom: 0.17 * vmin }}>
            <Display
              vertical
              size={0.55 * gutter}
              letterSpacing="0.15em"
              lineHeight={1}
              style={{
                position: 'absolute',
                left: '50%',
                top: -((frame * 0.012 * vmin) % (1.4 * vmin)),
                transform: 'translateX(-50%)',
              }}
            >
              {Array(4).fill(KATAKANA).join('・')}
            </Display>
          </Fill>
        </Fill>
      )}
      <SpeedLines color={PALETTE.white} opacity={0.5} hole={0.42} line={1.2} gap={5} speed={-2 * m.spin} />
      <div
        style={{
          position: 'absolute',
          left: 0,
          bottom: 0.03 * vmin,
          transform: `translateX(${-0.018 * vmin * frame}px)`,
          opacity: 0.9,
        }}
      >
        <Display
          size={0.13 * vmin}
          color="transparent"
          stroke={PALETTE.white}
          strokeWidth={0.004 * vmin}
          skew={-8}
          style={{ whiteSpace: 'pre' }}
        >
          {MARQUEE.repeat(3)}
        </Display>
      </div>
      <Banner
        background={PALETTE.yellow}
        color={PALETTE.ink}
        padding={`${0.008 * vmin}px ${0.03 * vmin}px`}
        style={{ position: 'absolute', left: 0.05 * vmin, top: 0.05 * vmin }}
      >
        <Display size={0.03 * vmin} color="inherit" font={MONO_FONT} weight={700} letterSpacing="0.2em">
          SCENE 02 · DUOTONE · 100 KM/H
        </Display>
      </Banner>
    </Fill>
  )
}
