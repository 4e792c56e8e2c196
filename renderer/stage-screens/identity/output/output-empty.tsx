/** In the place of the logos while there are none: what a run will do, how far it is, or what it waits for. */
import { Palette } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Lack } from '../../../../common/who-can'
import type { IdentityTask, Stage03View } from '../../../../main/stages/design/identity/records'
import { AgentProgress, FirstRun, LockedStage, usePlatformDraws, useStageAgent } from '../../common'
import { startIcon } from '../actions'
import { type Engines, engineName, GENERATE_LABEL } from '../engines'
import { inputsOf } from '../header'
import type { LoadedStage03 } from '../use-stage03'
import styles from './output.module.css'

interface OutputEmptyProps {
  handle: LoadedStage03
  /**
   * `current` names the engine in the progress of a run that is going on, and `next` names it in
   * what is said before a run starts. The two must not be swapped, since they can differ.
   */
  engines: Engines
  /** What is missing here for a run. */
  lacks: readonly Lack[]
  /** What a run would do now. */
  task: IdentityTask
  onGenerate: () => void
  /** The notice of why the last run failed, if it did. */
  failure: ReactNode
}

/**
 * Takes the first state that fits: work going on, then a stage that waits for an earlier one, then
 * the offer to start. The order counts, since a run that goes on is shown even if the phase were
 * still locked.
 */
export function OutputEmpty({ handle, engines, lacks, task, onGenerate, failure }: OutputEmptyProps) {
  const { state } = handle
  if (state.working) return <Progress handle={handle} engine={engines.current} />
  // Both are needed, as the text takes its number and name from `pendingStage`. A locked phase
  // without one falls through to `FirstRun`.
  if (state.phase === 'locked' && state.pendingStage) {
    const { number, name } = state.pendingStage
    return (
      <LockedStage number={number}>
        The visual identity is designed from the approved SPEC.md and {state.featuresDoc}. Approve {name} to
        unlock this stage.
      </LockedStage>
    )
  }
  // The title depends on the mode as well as on the task. In `brand_kit` mode without a logo the
  // task may still be `directions`, and the user is told to start from their brand all the same.
  return (
    <FirstRun
      handle={handle}
      icon={Palette}
      title={
        state.mode === 'brand_kit' || task !== 'directions'
          ? 'Start from your brand'
          : 'Generate the visual identity'
      }
      description={<Purpose state={state} engine={engines.next} task={task} />}
      lacks={lacks}
      label={GENERATE_LABEL[task]}
      startIcon={startIcon(task)}
      onStart={onGenerate}
      failure={failure}
    />
  )
}

interface PurposeProps {
  state: Stage03View
  engine: Engines['next']
  task: IdentityTask
}

/** Says what the first run will do. */
function Purpose({ state, engine, task }: PurposeProps) {
  const { product } = useStageAgent()
  const hasPlatformImages = usePlatformDraws()
  const name = engineName(engine)
  if (task === 'as_is') return 'Your kit is complete: it becomes the logo files and styleguide.md as it is.'
  if (task === 'complete') {
    return `Plovin keeps your logo and everything you gave as it is; ${name} fills in only the missing colors and fonts.`
  }

  return (
    <>
      {state.mode === 'brand_kit'
        ? `Upload your logo and add the colors, fonts and notes you already have in the panel on the left. Plovin keeps them as they are; ${name} generates only what’s missing — and, without a logo, designs three logo directions in your colors and fonts.`
        : directionsPurpose(state, engine)}
      {state.preferredEngine === 'chatgpt' && hasPlatformImages && (
        <span className={styles.aside}>
          {engine === 'chatgpt'
            ? `If ChatGPT isn’t connected, ${product} + Plovin Platform images stand in.`
            : `ChatGPT isn’t connected, so ${name} + Plovin Platform images stand in.`}
        </span>
      )}
    </>
  )
}

function directionsPurpose(state: Stage03View, engine: Engines['next']): string {
  const inputs = inputsOf(state)
  // With no inputs the phrase is left out whole, so the sentence reads “reads the brief and
  // proposes”. Two inputs A and B give “ with A and B”, with the leading space included.
  const withInputs = inputs.length ? ` with ${inputs.join(' and ')}` : ''
  const drawnBy = engine === 'chatgpt' ? 'It' : 'The Plovin Platform'
  return `${engineName(engine)} reads the brief${withInputs} and proposes three logo directions, each with its colors and typography. ${drawnBy} draws every mark, and Plovin delivers it as SVG in full color, mono and inverse.`
}

/**
 * Hands `AgentProgress` a copy of the handle whose state has the log’s texts as `activity`, so the
 * handle itself stays as it was. The fallback to `directions` satisfies the type: the caller
 * renders this only while `working` is set.
 */
function Progress({ handle, engine }: { handle: LoadedStage03; engine: Engines['current'] }) {
  const { working, log } = handle.state
  const { title, text } = progressWords(handle.state, engine)[working?.task ?? 'directions']
  return (
    <div role="status">
      <AgentProgress
        handle={{ ...handle, state: { ...handle.state, activity: log.map(line => line.text) } }}
        title={title}
        who={engineName(engine)}
      >
        {text}
      </AgentProgress>
    </div>
  )
}

/**
 * Builds the words for all tasks and lets the caller pick by key. The `Record` type makes the
 * compiler ask for an entry when `IdentityTask` gets a new member.
 */
function progressWords({ featuresDoc }: Stage03View, engine: Engines['current']) {
  const name = engineName(engine)
  const WORKING: Record<IdentityTask, { title: string; text: string }> = {
    directions: {
      title: `${name} is designing three logo directions`,
      text:
        engine === 'chatgpt'
          ? `It reads the brief, SPEC.md and ${featuresDoc}, proposes the directions and draws each mark. Plovin vectorizes the marks into SVG. This takes a few minutes.`
          : `It reads the brief, SPEC.md and ${featuresDoc} and proposes the directions; the Plovin Platform draws each mark and Plovin vectorizes it into SVG. This takes a few minutes.`,
    },
    complete: {
      title: `${name} is completing your brand`,
      text: 'It keeps your logo and everything you gave, and fills in only the missing colors and fonts from the brief and SPEC.md.',
    },
    as_is: {
      title: 'Plovin is preparing your brand',
      text: 'Your kit is complete: it becomes the logo files and styleguide.md as it is.',
    },
  }
  return WORKING
}
