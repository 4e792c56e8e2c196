/** What takes the place of the feature list before there is one, while the agent writes it, and when that has failed. */
import { List, Lock } from 'lucide-react'
import { counted, pad2 } from '../../../ui/format'
import { EmptyState } from '../../../ui/kit'
import {
  AgentProgress,
  FAILURE_TITLE,
  FirstRun,
  LockedStage,
  StepFailure,
  useLacks,
  useNeighbours,
  useStageAgent,
} from '../../common'
import type { LoadedStage02 } from '../use-stage02'

/**
 * Stands in for the feature list whenever there is none to show. `Empty` makes the choice in a
 * fixed order: a running agent wins over a locked stage, and only when neither applies is the
 * first generation offered. That offer takes its description from `Proposal` and, after an error,
 * its failure notice from `GenerationError`. What is shown is read from `handle.state`, and the
 * start itself is left to the caller through `onGenerate`.
 */
export function Progress({ handle }: { handle: LoadedStage02 }) {
  const agent = useStageAgent()
  const { working, iteration, spec } = handle.state
  const isRegenerating = working?.regenerating
  const activity = isRegenerating ? 'regenerating' : 'building'
  // Null means the project’s first list, titled “the feature list”; an `iteration` of 2 gives
  // “iteration 2’s feature list”.
  const whichList = iteration === null ? 'the' : `iteration ${iteration}’s`
  return (
    <AgentProgress handle={handle} title={`${agent.name} is ${activity} ${whichList} feature list`}>
      {isRegenerating ? (
        'It applies your feedback to this list. Your include/exclude choices and edits are kept; the list unlocks when it’s done.'
      ) : (
        <>
          It reads SPEC.md v{spec?.currentVersion ?? 1}
          {iteration !== null && ' and the backlog, leaves out what earlier iterations shipped,'} and writes{' '}
          <code>.vask/specs/features.json</code>. This usually takes a minute or two.
        </>
      )}
    </AgentProgress>
  )
}

interface EmptyProps {
  handle: LoadedStage02
  onGenerate: () => void
}

/** In the place of the list while there are no features. */
export function Empty({ handle, onGenerate }: EmptyProps) {
  const { stage, working, phase, error } = handle.state
  // Called ahead of the early returns, because React needs the same hooks in the same order on
  // each render, also when a run starts or ends.
  const lacks = useLacks(stage)
  // Comes before the check of `phase`, so a run in progress hides both the lock and the start
  // button.
  if (working) return <Progress handle={handle} />
  if (phase === 'locked') return <Locked />
  return (
    <FirstRun
      handle={handle}
      icon={List}
      title={
        handle.state.iteration === null
          ? 'Generate the feature list'
          : `Generate iteration ${handle.state.iteration}’s features`
      }
      description={<Proposal handle={handle} />}
      lacks={lacks}
      label="Generate features"
      onStart={onGenerate}
      failure={error !== null && <GenerationError handle={handle} stacked />}
    />
  )
}

function Locked() {
  const { premise } = useNeighbours()
  // Null means there is no stage to send the user to for the approval. Past this return `premise`
  // is a number that the text can name.
  if (premise === null) {
    return (
      <EmptyState
        icon={Lock}
        title="No SPEC.md to start from"
        description="The feature list is built from an approved SPEC.md, and this project’s template has no Premise stage to write one."
      />
    )
  }
  return (
    <LockedStage number={premise}>
      The feature list is built from the approved SPEC.md. Approve it in stage {pad2(premise)} to unlock this
      stage.
    </LockedStage>
  )
}

/** What the agent will do when the user starts the first generation. */
function Proposal({ handle: { state } }: { handle: LoadedStage02 }) {
  const { product } = useStageAgent()
  const { spec, iteration, shipped, productName } = state
  const source = `${product} reads SPEC.md v${spec?.currentVersion ?? 1}`
  // With nothing shipped the clause is left out altogether, so the text doesn’t speak of zero
  // features. It is used only in the sentence for an iteration.
  const alreadyShipped = shipped.length
    ? ` — the ${counted(shipped.length, 'feature')} already shipped stay out of the list`
    : ''
  return iteration === null
    ? `${source} and proposes features with a MoSCoW priority, delivery phase, effort and dependencies. You include or exclude them, then approve ${productName}.`
    : `${source}, the backlog and your instructions, and proposes only what iteration ${iteration} adds${alreadyShipped}. You include or exclude them, then approve ${productName}.`
}

/** `stacked`: the error takes the place of the list, and has its buttons under the text. */
export function GenerationError({ handle, stacked }: { handle: LoadedStage02; stacked?: boolean }) {
  const agent = useStageAgent()
  const { failure, features } = handle.state
  // Said only when there are features, since in the place of an empty list nothing could have
  // stayed.
  const listNote = features.length ? ' The list stays as it was.' : ''
  // A title is chosen here only for a specific failure: for 'error' or null it is left undefined.
  // The text is for a canceled run alone; otherwise the child is `false`, which React doesn’t
  // render.
  return (
    <StepFailure
      handle={handle}
      title={failure && failure !== 'error' ? FAILURE_TITLE[failure] : undefined}
      stacked={stacked}
      lead={stacked}
    >
      {failure === 'canceled' && `You stopped ${agent.name} before it finished.${listNote}`}
    </StepFailure>
  )
}
