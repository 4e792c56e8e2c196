/** What the pipeline screen shows, kept up to date while something is at work. */
import { useEffect, useEffectEvent } from 'react'
import { useApi, usePolling } from '../../ui/data'
import { type SelectedProject, useSelectedProject } from '../../ui/session'
import { usePipelineFile } from '../pipeline-file'
import { isLoopProject } from './loop/loop'
import { useLoopData } from './loop/loop-data'
import { useToolStatuses } from './stages/tool-statuses'

const LIVE_POLL_MS = 15_000

export function useOverviewData(selected: SelectedProject) {
  const { id } = selected
  const loaded = useApi('pipeline.getProject', () => window.plovin!.pipeline.getProject(id), [id])
  const project = loaded.data
  const live =
    project?.paused === false &&
    project.stages.some(({ status }) => status === 'running' || status === 'queued')
  usePolling(loaded.reload, live, LIVE_POLL_MS)

  const activity = project?.lastActivity
  const artifacts = useApi(
    'pipeline.getArtifacts',
    () => window.plovin!.pipeline.getArtifacts(id),
    [id],
    activity,
  )
  const loop = useLoopData(id, isLoopProject(project), activity)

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
