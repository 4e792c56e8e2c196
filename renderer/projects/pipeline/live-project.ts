/** A project and what it has produced, kept up to date. */
import { useArtifacts, useOnReturn, useProject, useStageNews } from '../../ui/data'

const LIVE_POLL_MS = 15_000

export function useLiveProject(id: string) {
  // Also while nothing is at work: a colleague may approve a stage, or begin one.
  const loaded = useProject(id, { everyMs: LIVE_POLL_MS })
  const project = loaded.data
  useStageNews(projectId => projectId === id && loaded.reload())
  // `look` asks again without showing that, so coming back to the window disturbs nobody.
  useOnReturn(loaded.look)

  const artifacts = useArtifacts(id, { asOf: project?.lastActivity })
  return { loaded, artifacts }
}
