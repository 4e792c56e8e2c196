/** A project and what it has produced, kept up to date while something is at work. */
import { useApi, usePolling } from '../../ui/data'

const LIVE_POLL_MS = 15_000

export function useLiveProject(id: string) {
  const loaded = useApi('pipeline.getProject', () => window.plovin!.pipeline.getProject(id), [id])
  const project = loaded.data
  const live =
    project?.paused === false &&
    project.stages.some(({ status }) => status === 'running' || status === 'queued')
  usePolling(loaded.reload, live, LIVE_POLL_MS)

  const artifacts = useApi(
    'pipeline.getArtifacts',
    () => window.plovin!.pipeline.getArtifacts(id),
    [id],
    project?.lastActivity,
  )
  return { loaded, artifacts }
}
