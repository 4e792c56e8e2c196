/** Shows the log of a run that its stage's screen doesn't show any more: the iteration is over, or the stage was removed. */
import { History } from 'lucide-react'
import type { Run } from '../../../main/session/records'
import { RunLog } from '../../projects/pipeline/stages/run-log'
import { formatDateTime } from '../../ui/format'
import { Dialog } from '../../ui/kit'

interface EarlierRunProps {
  run: Run
  /** "07 · Testing" */
  stage: string
  onClose: () => void
}

export function EarlierRun({ run, stage, onClose }: EarlierRunProps) {
  const facts = [stage, `Iteration ${run.iteration}`, run.startedAt && formatDateTime(run.startedAt)]
  return (
    <Dialog
      size="lg"
      icon={History}
      title={`Run #${run.number}`}
      subtitle={facts.filter(Boolean).join(' · ')}
      onClose={onClose}
    >
      <RunLog runId={run.id} live={false} />
    </Dialog>
  )
}
