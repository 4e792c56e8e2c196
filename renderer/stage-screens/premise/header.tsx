/** The head of stage 01: facts of its latest run, and the gate card. */
import { Clock, FileInput, Repeat, SquareTerminal } from 'lucide-react'
import type { Stage01View } from '../../../main/stages/definition/premise/records'
import { counted, relativeTime } from '../../ui/format'
import { StageHead, stageModel } from '../common'
import { gateOf } from './gate'

/**
 * Hands the stage’s state to the shared head, which calls back for the facts and for the card;
 * `gateOf` works the card out from the same state. Facts that don’t apply come out as null or
 * undefined, such as the iteration count before there is a SPEC.
 */
export function Header({ state }: { state: Stage01View }) {
  const { spec, brainstorm, model, working, checkout } = state
  // The SPEC goes first: once there is one, the time shown is no longer that of the brainstorm.
  const document = spec ?? brainstorm
  return (
    <StageHead
      view={state}
      facts={({ agent, tools }) => [
        {
          icon: SquareTerminal,
          label: [tools, stageModel(agent, model, working !== null)].filter(Boolean).join(' · '),
          title: checkout ? `Runs in ${checkout}` : undefined,
        },
        { icon: FileInput, label: 'Input: the project’s premise' },
        spec && { icon: Repeat, label: counted(spec.currentVersion, 'iteration') },
        document && { icon: Clock, label: `Generated ${relativeTime(document.updatedAt)}` },
      ]}
      gate={context => gateOf(state, context)}
    />
  )
}
