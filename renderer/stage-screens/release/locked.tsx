/** In the place of the plan while the stage before isn't approved: what a release will do, and the way there. */
import { Rocket } from 'lucide-react'
import type { Stage10View } from '../../../main/stages/release/records'
import { pad2 } from '../../ui/format'
import { ToolChip } from '../../ui/kit'
import { PlannedWork } from '../common'
import { otherUpstream } from './standing'

export function Locked({ state }: { state: Stage10View }) {
  const { upstream, steps, production } = state
  const other = otherUpstream(state)
  return (
    <PlannedWork
      label="Production"
      width={820}
      icon={Rocket}
      title={
        other ? `Production waits for stage ${pad2(other.number)}` : 'Production waits for the validation'
      }
      description={
        upstream
          ? `Approve stage ${pad2(upstream.number)} — ${upstream.name}: only ${
              other ? 'what passed it' : 'a validated test deployment'
            } goes to production.`
          : 'The earlier stage must be approved first.'
      }
      rowsLabel="Steps of a release"
      // Beside what runs in production there is no need to tell how it got there.
      rows={(production.live ? [] : steps).map(({ label, detail, tool }, index) => ({
        ...{ number: index + 1, name: label, detail },
        tool: <ToolChip label={tool} status="off" />,
      }))}
      waitsFor={upstream}
    >
      {null}
    </PlannedWork>
  )
}
