/** Opens a stage of any project. Its screen shows the selected project, so that project is selected first. */
import { useNavigate } from 'react-router'
import type { TeamProject } from '../../../main/team/records'
import { useStable } from '../../ui/data'
import { stagePath } from '../../ui/format'
import { useSelectedProject } from '../../ui/session'

/** Answers a function that opens a stage, or the project's pipeline if the stage's number is null. */
export function useOpenStage(projects: readonly TeamProject[] = []) {
  const { select } = useSelectedProject()
  const navigate = useNavigate()
  return useStable(
    ({ id, name, repository }: Pick<TeamProject, 'id' | 'name' | 'repository'>, number: number | null) => {
      const project = projects.find(each => each.id === id)
      const stage = project?.stages.find(each => each.number === number)
      select({ id, name, repo: repository })
      // Only for projects in the list is it known which stages have a screen. For others, the stage's address is opened
      // in any case: a stage without a screen leads on from there.
      void navigate(stage || !number ? stagePath(stage) : `/pipeline/stage/${number}`)
    },
  )
}
