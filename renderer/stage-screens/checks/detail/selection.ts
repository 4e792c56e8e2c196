/** Which findings of a check can be taken together, and which of them are. */
import { isMended } from '../../../../common/finding-rules'
import type { CheckView, FindingView, Stage07View } from '../../../../main/stages/checks/records'
import { isClosed } from '../words'

export interface Choice {
  open: FindingView[]
  /** Those that the agent can be asked to mend. */
  fixable: FindingView[]
  /** None, unless there are several. */
  selectable: FindingView[]
  selected: FindingView[]
  selectedFixable: FindingView[]
}

const isFixing = ({ fix }: FindingView) => fix?.status === 'running'

/** What is picked counts only while it can be selected. */
export function choiceOf(
  { findings }: Pick<CheckView, 'findings'>,
  state: Pick<Stage07View, 'fixQueue' | 'working' | 'run'>,
  picked: ReadonlySet<string>,
  canSelect: boolean,
): Choice {
  const open = findings.filter(({ resolution }) => resolution === 'open')
  const { fixQueue, working } = state
  const isFixable = (finding: FindingView) =>
    finding.fixable &&
    !isClosed(state) &&
    !isFixing(finding) &&
    !(working && isMended(finding.fix)) &&
    finding.fix?.status !== 'queued' &&
    !fixQueue.includes(finding.id)
  const free = canSelect ? open.filter(finding => !isFixing(finding)) : []
  const selectable = free.length > 1 ? free : []
  const selected = selectable.filter(({ id }) => picked.has(id))
  return {
    open,
    fixable: open.filter(isFixable),
    selectable,
    selected,
    selectedFixable: selected.filter(isFixable),
  }
}
