/** The pipeline of the project that is selected. */
import { useSelectedProject } from '../../ui/session'
import { NoProjectSelected } from './no-project/no-project-selected'
import { ProjectOverview } from './project-overview'

export function PipelineScreen() {
  const { selected } = useSelectedProject()
  // Another project starts afresh: nothing that was open belongs to it.
  return selected ? <ProjectOverview key={selected.id} selected={selected} /> : <NoProjectSelected />
}
