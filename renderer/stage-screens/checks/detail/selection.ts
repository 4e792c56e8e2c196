/** Sorts the open findings of a check: which of them can be selected, are selected, or can be fixed by the agent. */
import { isMended } from '../../../../common/finding-rules'
import type { CheckView, FindingView, Stage07View } from '../../../../main/stages/checks/records'
import { hasRunEnded } from '../words'

export interface Choice {
  open: FindingView[]
  /** Those that the agent can be asked to fix now. */
  fixable: FindingView[]
  /** Empty when there is only one, which needs no selection, and for those who may not select. */
  selectable: FindingView[]
  selected: FindingView[]
  selectedFixable: FindingView[]
}

const isFixing = ({ fix }: FindingView) => fix?.status === 'running'

/** `picked`: ids that the user has ticked. They count only as long as the finding can be selected. */
export function selectionOf(
  { findings }: Pick<CheckView, 'findings'>,
  state: Pick<Stage07View, 'fixQueue' | 'working' | 'run'>,
  picked: ReadonlySet<string>,
  canSelect: boolean,
): Choice {
  const open = findings.filter(({ resolution }) => resolution === 'open')
  const { fixQueue, working } = state
  const isFixable = (finding: FindingView) =>
    finding.fixable &&
    !hasRunEnded(state) &&
    !isFixing(finding) &&
    // The agent says that it has mended it, and the check is still to run again.
    !(working && isMended(finding.fix)) &&
    finding.fix?.status !== 'queued' &&
    !fixQueue.includes(finding.id)
  const freeFindings = canSelect ? open.filter(finding => !isFixing(finding)) : []
  const selectable = freeFindings.length > 1 ? freeFindings : []
  const selected = selectable.filter(({ id }) => picked.has(id))
  return {
    open,
    fixable: open.filter(isFixable),
    selectable,
    selected,
    selectedFixable: selected.filter(isFixable),
  }
}
