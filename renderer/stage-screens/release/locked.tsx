/** Takes the place of the plan until the stage before is approved: tells what a release will do, and leads to that stage. */
import { Lock } from 'lucide-react'
import type { Stage10View } from '../../../main/stages/release/records'
import { pad2 } from '../../ui/format'
import { EmptyState, ToolChip } from '../../ui/kit'
import { OpenStage, PlannedWork } from '../common'
import { upstreamUnlessValidation } from './words'

export function Locked({ state }: { state: Stage10View }) {
  const { upstream, steps, production } = state
  const otherStage = upstreamUnlessValidation(state)
  const released = otherStage ? 'what passed it' : 'a validated test deployment'
  const intro = {
    icon: Lock,
    title: otherStage
      ? `Production waits for stage ${pad2(otherStage.number)}`
      : 'Production waits for the validation',
    description: upstream
      ? `Approve stage ${pad2(upstream.number)} — ${upstream.name}: only ${released} goes to production.`
      : 'The earlier stage must be approved first.',
  }
  const openUpstream = upstream && <OpenStage number={upstream.number} />
  // Once there has been a release, nobody has to be told what one does.
  if (production.live) return <EmptyState {...intro} actions={openUpstream} />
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
      {openUpstream}
    </PlannedWork>
  )
}
