/** The cartoon: ten scenes, cut hard one after the other. */
import type { ReactNode } from 'react'
import { ramp } from './effects/curves'
import { Fill } from './effects/text'
import { DISPLAY_FONT, motion, PALETTE } from './effects/theme'
import { Section, useStage } from './player/stage'
import { ColdOpen } from './scenes/cold-open'
import { Countdown } from './scenes/countdown'
import { GifOne } from './scenes/gif-one'
import { GifThree } from './scenes/gif-three'
import { GifTwo } from './scenes/gif-two'
import { GlitchCut } from './scenes/glitch-cut'
import { ImpactCard } from './scenes/impact-card'
import { Outro } from './scenes/outro'
import { TitleSlam } from './scenes/title-slam'
import { type SceneId, scene, sec } from './timeline'

/**
 * 36 frames at 30 a second. Of 870 frames the fade takes 834 to 869, so the last frame drawn is
 * already fully transparent. It lies within the last scene, which starts at 825.
 */
const ROOT_FADE_FRAMES = sec(1.2)

/**
 * Takes a scene's place in time from the timeline by its id, so the order of the parts in the
 * markup doesn't time them. With `premount`, Section is told to be a second early.
 */
function Part({ id, premount = false, children }: { id: SceneId; premount?: boolean; children: ReactNode }) {
  const { from, duration } = scene(id)
  return (
    <Section name={id} from={from} duration={duration} early={premount ? sec(1) : 0}>
      {children}
    </Section>
  )
}

interface CelebrationCompositionProps {
  projectName: string
  reducedMotion: boolean
}

/**
 * Reads the stage outside every Section, so the fade runs on the whole cartoon's frames. Reduced
 * motion is turned into `m` once and handed to each scene, which keeps them in agreement. The two
 * glitch cuts share their code and differ by seed and word.
 */
export function CelebrationComposition({ projectName, reducedMotion }: CelebrationCompositionProps) {
  const { frame, duration } = useStage()
  const m = motion(reducedMotion)
  return (
    <Fill
      style={{
        background: PALETTE.black,
        color: PALETTE.white,
        fontFamily: DISPLAY_FONT,
        userSelect: 'none',
        opacity: ramp(frame, duration - ROOT_FADE_FRAMES, duration - 1, [1, 0]),
      }}
    >
      <Part id="cold-open">
        <ColdOpen m={m} />
      </Part>
      <Part id="title-slam">
        <TitleSlam m={m} />
      </Part>
      <Part id="gif-1" premount>
        <GifOne m={m} />
      </Part>
      <Part id="glitch-1">
        <GlitchCut m={m} seed="glitch-1" word="ギャー!!" />
      </Part>
      <Part id="impact-card">
        <ImpactCard m={m} projectName={projectName} />
      </Part>
      <Part id="gif-2" premount>
        <GifTwo m={m} />
      </Part>
      <Part id="glitch-2">
        <GlitchCut m={m} seed="glitch-2" word="ザザッ" />
      </Part>
      <Part id="countdown">
        <Countdown m={m} />
      </Part>
      <Part id="gif-3" premount>
        <GifThree m={m} />
      </Part>
      <Part id="outro">
        <Outro m={m} />
      </Part>
    </Fill>
  )
}
