/** Leads from what somebody works on or shares to its screen. That shows the project which is selected. */
import { useNavigate } from 'react-router'
import type { TeamProject } from '../../../main/team/records'
import { useStable } from '../../ui/data'
import { stagePath } from '../../ui/format'
import { useSelectedProject } from '../../ui/session'

/** Without a stage's number it opens the project's pipeline. */
export function useOpenStage(projects: readonly TeamProject[] = []) {
  const { select } = useSelectedProject()
  const navigate = useNavigate()
  return useStable(
    ({ id, name, repository }: Pick<TeamProject, 'id' | 'name' | 'repository'>, number: number | null) => {
      const project = projects.find(each => each.id === id)
      const stage = project?.stages.find(each => each.number === number)
      select({ id, name, repo: repository })
      // Only the project's own list says which stages have a screen. Where there is none, that screen leads on.
      void navigate(stage || !number ? stagePath(stage) : `/pipeline/stage/${number}`)
    },
  )
}
