/** When queued work begins, and on whose computer. */
import type { Assignment, Teammate } from '../../main/team/records'
import { useProjects } from '../ui/data'
import { firstName, pad2 } from '../ui/format'
import { useWorkspace } from '../ui/session'

interface Crew {
  assignments: readonly Assignment[]
  orchestrator: Teammate | null
  nameOf: (memberId: string) => string | null
}

/** Gives null for what isn't queued, and while nothing begins by itself. */
export function useBeginning({ assignments, orchestrator, nameOf }: Crew) {
  const ownId = useWorkspace().me?.membership?.id
  const { projects } = useProjects()
  /** Work runs where it was given. */
  const computerOf = (memberId: string) => {
    if (memberId === ownId) return 'on your computer'
    const name = nameOf(memberId)
    return name && `on ${firstName(name)}’s computer`
  }
  return (id: string): string | null => {
    const work = assignments.find(each => each.id === id)
    if (work?.status !== 'queued' || !work.memberId || !orchestrator || orchestrator.paused) return null
    const stages = projects.find(project => project.id === work.projectId)?.stageStatuses ?? []
    const before = stages.slice(0, work.stageNumber - 1).findLastIndex(status => status !== 'done') + 1
    const isBusy = assignments.some(
      ({ teammateId, status }) => teammateId === work.teammateId && status === 'working',
    )
    return [
      'Begins',
      before > 0 && `after stage ${pad2(before)}`,
      computerOf(work.memberId),
      before === 0 && isBusy && `when ${work.teammateName} is free`,
    ]
      .filter(Boolean)
      .join(' ')
  }
}
