/*
 * Shows the footage torn and shaken behind one big word. Random draws are tied to a two-frame
 * bucket, and a strength curve over the scene's length scales the tearing. The motion settings in
 * m choose the form: without tear the plain footage takes the place of the glitched one and the
 * white bar goes, and without punch the word fades in rather than shrinking into place.
 */
import { ease, ramp, through } from '../effects/curves'
import { Gif, GlitchGif } from '../effects/footage'
import { Scanlines } from '../effects/patterns'
import { ChromaticText, Fill } from '../effects/text'
import { PALETTE, type SceneProps } from '../effects/theme'
import { random } from '../player/random'
import { useStage } from '../player/stage'

interface GlitchCutProps extends SceneProps {
  /**
   * It begins each draw's key and is handed to the torn footage as well, so cuts with different
   * seeds ask for different draws.
   */
  seed: string
  /**
   * Its size comes from the stage and not from its length, so a long word is not set smaller.
   */
  word: string
}

/** The recording breaks, with a cry. */
export function GlitchCut({ m, seed, word }: GlitchCutProps) {
  const { frame, width, vmin, duration } = useStage()
  // Every two frames, all is thrown about anew.
  const bucket = Math.floor(frame / 2)
  // Frames 6 and 7 both give bucket 3 and thus the same key. The name in the key keeps the draws
  // for x, y, amount and bar apart from each other.
  const draw = (key: string) => random(`${seed}-${key}-${bucket}`)
  // The stops are in rising order as long as the scene is longer than 11 frames; with 24 frames
  // they lie at 0, 3, 16 and 24.
  const strength = through(frame, [
    [0, 0.5],
    [3, 1],
    [duration - 8, 1],
    [duration, 0.25],
  ])
  // Taking off 0.5 centres the shake. With m.shake at 1 and a vmin of 1000, a draw of 0.9 moves
  // the word 24 px sideways, and the same draw would move it 16 px down.
  const x = m.shake * (draw('jx') - 0.5) * 0.06 * vmin
  const y = m.shake * (draw('jy') - 0.5) * 0.04 * vmin
  const scale = m.punch ? ease(frame, 0, 4, [1.6, 1]) : 1

  return (
    <Fill style={{ background: PALETTE.black }}>
      {m.tear ? (
        <GlitchGif
          seed={seed}
          amount={strength * (0.75 + 0.5 * draw('amt'))}
          tear={0.02 * vmin * strength}
          invert={m.flicker > 0 && frame >= 6 && frame <= 8}
        />
      ) : (
        <Gif />
      )}
      <Scanlines lines={0.35} noise={0.25} band={false} />
      {m.tear > 0 && (
        <div
          style={{
            position: 'absolute',
            left: 0,
            right: 0,
            top: `${draw('bar') * 100}%`,
            height: 0.01 * vmin,
            background: PALETTE.white,
            mixBlendMode: 'difference',
          }}
        />
      )}
      <div
        style={{
          position: 'absolute',
          left: '50%',
          top: '50%',
          transform: `translate(-50%, -50%) translate(${x}px, ${y}px) scale(${scale})`,
          opacity: m.punch ? 1 : ramp(frame, 0, 6, [0, 1]),
        }}
      >
        <ChromaticText
          split={m.tear * 0.012 * vmin}
          size={Math.min(0.26 * vmin, 0.2 * width)}
          color={PALETTE.magenta}
          stroke={PALETTE.ink}
          strokeWidth={0.012 * vmin}
          shadows={[[0.014 * vmin, 0.014 * vmin, PALETTE.ink]]}
          skew={-14}
          rotate={-6}
        >
          {word}
        </ChromaticText>
      </div>
    </Fill>
  )
}
