/** Says when a teammate's queued work begins, and on whose computer. */
import type { Assignment, Teammate } from '../../main/team/records'
import { useProjects } from '../ui/data'
import { firstName, pad2 } from '../ui/format'
import { useWorkspace } from '../ui/session'

interface TeamWork {
  assignments: readonly Assignment[]
  orchestrator: Teammate | null
  nameOf: (memberId: string) => string | null
}

/**
 * Answers a function that words it by the work's id, as "Begins after stage 02 on your computer". Null for work that isn't
 * queued, and while no orchestrator starts any.
 */
export function useBeginning({ assignments, orchestrator, nameOf }: TeamWork) {
  const ownId = useWorkspace().me?.membership?.id
  const { projects } = useProjects()

  /** Work runs on the computer of the member who has assigned it. */
  const computerOf = (memberId: string) => {
    if (memberId === ownId) return 'on your computer'
    const name = nameOf(memberId)
    return name && `on ${firstName(name)}’s computer`
  }

  return (id: string): string | null => {
    const work = assignments.find(assignment => assignment.id === id)
    if (work?.status !== 'queued' || !work.memberId || !orchestrator || orchestrator.paused) return null

    const stages = projects.find(project => project.id === work.projectId)?.stageStatuses ?? []
    // The number of the last stage before it that isn't done. 0: there is none.
    const openBefore = stages.slice(0, work.stageNumber - 1).findLastIndex(status => status !== 'done') + 1
    const isBusy = assignments.some(
      ({ teammateId, status }) => teammateId === work.teammateId && status === 'working',
    )

    return [
      'Begins',
      openBefore > 0 && `after stage ${pad2(openBefore)}`,
      computerOf(work.memberId),
      openBefore === 0 && isBusy && `when ${work.teammateName} is free`,
    ]
      .filter(Boolean)
      .join(' ')
  }
}
