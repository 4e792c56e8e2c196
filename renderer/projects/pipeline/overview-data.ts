/** What the pipeline screen shows, kept up to date while something is at work. */
import { useEffect, useEffectEvent } from 'react'
import { type SelectedProject, useSelectedProject } from '../../ui/session'
import { usePipelineFile } from '../pipeline-file'
import { useLiveProject } from './live-project'
import { isLoopProject } from './loop/loop'
import { useLoopData } from './loop/loop-data'
import { useToolStatuses } from './stages/tool-statuses'

export function useOverviewData(selected: SelectedProject) {
  const { id } = selected
  const { loaded, artifacts } = useLiveProject(id)
  const project = loaded.data
  const loop = useLoopData(id, isLoopProject(project), project?.lastActivity)

  // The sidebar shows the selected project's name, which somebody may have changed meanwhile.
  const { select } = useSelectedProject()
  const updateName = useEffectEvent((name: string) => {
    if (name !== selected.name) select({ id, name, repo: project?.facts.repository ?? '' })
  })
  // While a cached project is loaded again, its name may be older than the selected one's.
  const currentName = loaded.refreshing ? null : project?.name
  useEffect(() => {
    if (currentName) updateName(currentName)
  }, [currentName])

  return {
    loaded,
    artifacts,
    loop,
    statuses: useToolStatuses(),
    pipelineFile: usePipelineFile(project),
  }
}
