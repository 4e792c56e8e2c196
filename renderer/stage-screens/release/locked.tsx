/** In the place of the plan while the stage before isn't approved: what a release will do, and the way there. */
import { Lock } from 'lucide-react'
import type { Stage10View } from '../../../main/stages/release/records'
import { pad2 } from '../../ui/format'
import { EmptyState, ToolChip } from '../../ui/kit'
import { OpenStage, PlannedWork } from '../common'
import { otherUpstream } from './words'

export function Locked({ state }: { state: Stage10View }) {
  const { upstream, steps, production } = state
  const other = otherUpstream(state)
  const intro = {
    icon: Lock,
    title: `Production waits for ${other ? `stage ${pad2(other.number)}` : 'the validation'}`,
    description: upstream
      ? `Approve stage ${pad2(upstream.number)} — ${upstream.name}: only ${
          other ? 'what passed it' : 'a validated test deployment'
        } goes to production.`
      : 'The earlier stage must be approved first.',
  }
  const way = upstream && <OpenStage number={upstream.number} />
  // Beside what runs in production there is no need to tell how it gets there.
  if (production.live) return <EmptyState {...intro} actions={way} />
  return (
    <PlannedWork
      {...intro}
      label="Production"
      width={820}
      rowsLabel="Steps of a release"
      rows={steps.map(({ label, detail, tool }, index) => ({
        number: index + 1,
        name: label,
        detail,
        tool: <ToolChip label={tool} status="off" />,
      }))}
    >
      {way}
    </PlannedWork>
  )
}
