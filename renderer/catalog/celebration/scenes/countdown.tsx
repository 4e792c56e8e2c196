/*
 * Splits its time into equal beats, one for each entry of the table, and draws them all with the
 * same code. The frame gives the beat, and the beat gives a local time `t` that starts again at 0,
 * so the landing, the shake and the bursts replay for each digit. The loading bar instead runs on
 * through the whole scene. `m` takes the force out of these movements when motion is reduced.
 */
import { arrive, lerp, ramp, slamScale } from '../effects/curves'
import { Halftone, ImpactBurst, SpeedLines } from '../effects/patterns'
import { shakeAt, shakeTransform } from '../effects/shake'
import { Display, Fill } from '../effects/text'
import { MONO_FONT, PALETTE, type SceneProps } from '../effects/theme'
import { useStage } from '../player/stage'

const { red, yellow, cyan, magenta, white, ink } = PALETTE

/**
 * The number of entries sets how long a beat is, and the last entry gets the larger word.
 */
const BEATS = [
  { digit: '3', background: red, foreground: white, stroke: ink, accent: yellow, word: 'ドン' },
  { digit: '2', background: yellow, foreground: ink, stroke: white, accent: red, word: 'ドン!' },
  { digit: '1', background: cyan, foreground: ink, stroke: white, accent: magenta, word: 'いくぞ!!' },
]
/** The frame of each beat in which its digit lands. */
const LAND = 4
const DIGIT_SPRING = { damping: 12, stiffness: 260, mass: 0.8 }

/** Three, two, one: each digit lands in colours of its own. */
export function Countdown({ m }: SceneProps) {
  const { frame, fps, vmin, duration } = useStage()
  const length = Math.floor(duration / BEATS.length)
  // A scene of 100 frames has beats of 33; frame 99 would fall into a fourth beat, so the cap
  // keeps it in the last one, with `t` at 33.
  const i = Math.min(BEATS.length - 1, Math.floor(frame / length))
  const { digit, background, foreground, stroke, accent, word } = BEATS[i]!
  const t = frame - length * i
  // On a white digit the inner burst and the shadow turn to ink, so that the digit stands out;
  // dark digits get a white burst and a red shadow.
  const light = foreground === white

  // Mixes the digit's tilt, from 16 degrees to -8, or from 0 to -8 without punch. It uses the same
  // spring as the scale below.
  const spin = arrive(t, fps, 0, m.punch, DIGIT_SPRING, 12)
  // Two factors: the slam, which hits at `LAND`, and a slow shrink to 0.9 between frames 8 and 30
  // of the beat.
  const scale =
    slamScale(t, fps, m.punch, { start: 0, hit: LAND, from: 3.4, settle: 0.15, spring: DIGIT_SPRING }) *
    ramp(t, 8, 30, [1, 0.9])
  const burst = m.punch ? arrive(t, fps, 2, m.punch, { damping: 13, stiffness: 170 }) : spin
  const wordIn = arrive(t, fps, 6, m.punch, { damping: 14, stiffness: 220 })
  // Begins as the digit lands. At a `vmin` of 1000 the amplitude is 25 px, and 0 with reduced
  // motion.
  const shake = shakeAt(t, {
    start: LAND,
    decay: 10,
    amplitude: 0.025 * vmin * m.shake,
    seed: `count-${i}`,
  })
  // With 90 frames in the scene, frame 45 shows 50% and the last one, 89, shows 99%.
  const progress = frame / duration

  // Speed lines and dots lie outside the shaken layer, so the ground holds still while bursts,
  // digit, word and loading bar shake as one.
  return (
    <Fill style={{ background }}>
      <SpeedLines color={accent} opacity={0.22} hole={0.1} line={1} gap={5} speed={2.5 * m.spin} />
      <Halftone
        color={accent}
        cell={0.034 * vmin}
        dot={0.32}
        opacity={0.6}
        drift={[1.2, 0]}
        mask="linear-gradient(to right, black 25%, transparent 55%)"
      />
      <Fill style={{ transform: `scale(1.03) ${shakeTransform(shake)}` }}>
        <ImpactBurst
          size={1.6 * vmin}
          color={accent}
          stroke={ink}
          strokeWidth={0.005 * vmin}
          spikes={22}
          inner={0.6}
          jitter={0.5}
          seed={`count-outer-${i}`}
          rotate={-0.8 * t}
          transform={`scale(${burst})`}
        />
        <ImpactBurst
          size={1.25 * vmin}
          color={light ? ink : white}
          spikes={16}
          inner={0.7}
          seed={`count-${i}`}
          rotate={1.2 * t}
          transform={`scale(${burst})`}
        />
        <div
          style={{
            position: 'absolute',
            left: '50%',
            top: '50%',
            transform: `translate(-50%, -54%) scale(${scale}) rotate(${lerp(spin, m.punch ? 16 : 0, -8)}deg)`,
          }}
        >
          <Display
            size={0.7 * vmin}
            color={foreground}
            stroke={stroke}
            strokeWidth={0.014 * vmin}
            shadows={[[0.022 * vmin, 0.022 * vmin, light ? ink : red]]}
            skew={-10}
            letterSpacing="-0.05em"
          >
            {digit}
          </Display>
        </div>
        <div
          style={{
            position: 'absolute',
            right: 0.06 * vmin,
            bottom: 0.15 * vmin,
            transform: `rotate(-6deg) scale(${lerp(wordIn, 0.3, 1)})`,
            transformOrigin: 'bottom right',
          }}
        >
          <Display
            size={(i === BEATS.length - 1 ? 0.2 : 0.13) * vmin}
            stroke={ink}
            strokeWidth={0.01 * vmin}
            shadows={[[0.012 * vmin, 0.012 * vmin, ink]]}
            skew={-12}
          >
            {word}
          </Display>
        </div>
        <div style={{ position: 'absolute', left: 0.06 * vmin, right: 0.06 * vmin, top: 0.06 * vmin }}>
          <Display size={0.03 * vmin} color={foreground} font={MONO_FONT} weight={700} letterSpacing="0.2em">
            STAGE 01 — LOADING {Math.round(progress * 100)}%
          </Display>
          <div
            style={{
              boxSizing: 'border-box',
              height: 0.022 * vmin,
              marginTop: 0.012 * vmin,
              border: `${0.004 * vmin}px solid ${foreground}`,
              background: 'rgb(0 0 0 / 0.22)',
            }}
          >
            <div style={{ width: `${progress * 100}%`, height: '100%', background: foreground }} />
          </div>
        </div>
      </Fill>
    </Fill>
  )
}
