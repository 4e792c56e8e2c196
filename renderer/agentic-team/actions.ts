/** What the button of each teammate does. What fails shows in the next overview, where nothing has changed. */
import { useNavigate } from 'react-router'
import type { Assignment, Teammate } from '../../main/team/records'
import { useOpenStage } from '../team/common'
import { ask, useStable } from '../ui/data'
import type { Action } from './words'

/** Opens the stage that a teammate is on. */
export function useOpenWork() {
  const open = useOpenStage()
  return useStable(
    ({
      projectId: id,
      projectName,
      stageNumber,
    }: Pick<Assignment, 'projectId' | 'projectName' | 'stageNumber'>) =>
      open({ id, name: projectName || 'Project', repository: '' }, stageNumber),
  )
}

interface Hooks {
  onAssign: (teammate: Teammate) => void
  setNotice: (notice: string) => void
  follow: () => void
}

export function useActions({ onAssign, setNotice, follow }: Hooks) {
  const navigate = useNavigate()
  const open = useOpenWork()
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
    if (!assignment) return
    if (action === 'nudge') {
      const nudged = await ask(() => agenticTeam.nudge(assignment.id))
      if (nudged.ok) setNotice(`Nudged ${assignment.pairedWith ?? 'whoever gave the work'}.`)
      return follow()
    }
    open(assignment)
  })
}
