/** A run whose stage shows something else by now: that of an earlier iteration, or of a stage that is gone. */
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
