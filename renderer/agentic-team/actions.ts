/** What the button on each teammate's card does. A failure shows in the next overview: there, nothing has changed. */
import { useNavigate } from 'react-router'
import type { Assignment, Teammate } from '../../main/team/records'
import { useOpenStage } from '../team/common'
import { ask, useStable } from '../ui/data'
import type { Action } from './words'

/** Opens the stage that a teammate is on. */
export function useOpenWork() {
  const openStage = useOpenStage()
  return useStable(
    ({
      projectId: id,
      projectName,
      stageNumber,
    }: Pick<Assignment, 'projectId' | 'projectName' | 'stageNumber'>) =>
      openStage({ id, name: projectName || 'Project', repository: '' }, stageNumber),
  )
}

interface ActionOptions {
  onAssign: (teammate: Teammate) => void
  setNotice: (notice: string) => void
  /** Reads the overview more often for a moment. */
  follow: () => void
}

export function useActions({ onAssign, setNotice, follow }: ActionOptions) {
  const navigate = useNavigate()
  const openWork = useOpenWork()
  return useStable(async (teammate: Teammate, action: Action) => {
    const { agenticTeam } = window.plovin!
    const { id, assignment } = teammate
    switch (action) {
      case 'assign':
        return onAssign(teammate)
      case 'open_tool':
        return void navigate('/integrations')
      case 'pause':
      case 'resume':
        await ask(() => agenticTeam[action](id))
        return follow()
    }

    // The other actions are about the work that the teammate has.
    if (!assignment) return
    if (action === 'nudge') {
      const nudged = await ask(() => agenticTeam.nudge(assignment.id))
      if (nudged.ok) setNotice(`Nudged ${assignment.pairedWith ?? 'whoever gave the work'}.`)
      return follow()
    }
    openWork(assignment)
  })
}
