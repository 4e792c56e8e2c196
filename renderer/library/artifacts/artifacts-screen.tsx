/** Everything that the stages of the selected project have produced. */
import { NoProjectSelected } from '../../projects/pipeline/no-project/no-project-selected'
import { useSelectedProject } from '../../ui/session'
import { ProjectArtifacts } from './project-artifacts'

export function ArtifactsScreen() {
  const { selected } = useSelectedProject()
  if (!selected) {
    return (
      <NoProjectSelected
        section="Artifacts"
        note="Pick a project from the switcher in the sidebar to see everything its pipeline has produced."
      />
    )
  }
  // Another project starts afresh: nothing that was open belongs to it.
  return <ProjectArtifacts key={selected.id} selected={selected} />
}
