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

  const { select } = useSelectedProject()
  const takeName = useEffectEvent((name: string) => {
    if (name !== selected.name) select({ id, name, repo: project?.facts.repository ?? '' })
  })
  /** A cached name may be older than the one that was selected. */
  const name = loaded.refreshing ? null : project?.name
  useEffect(() => {
    if (name) takeName(name)
  }, [name])

  return {
    loaded,
    artifacts,
    loop,
    statuses: useToolStatuses(),
    pipelineFile: usePipelineFile(project),
  }
}
