/** How a project's pipeline file stands to the project, as the main process last saw it and while it looks again. */
import type { PipelineFileState } from '../../../main/pipeline/pipeline-file/records'
import type { Project } from '../../../main/session/records'
import { type Loaded, useApi } from '../../ui/data'

export interface PipelineFile {
  state: PipelineFileState | null
  loading: boolean
  /** Compares the file again. */
  refresh: () => void
}

/** Changes with whatever the file would say of the project. */
const pipelineKey = (project: Project) =>
  JSON.stringify([
    project.id,
    project.templateId,
    project.templateVersion,
    project.pipelineKind,
    project.loop,
    project.stages.map(({ number, kind, name, mode, gateMode, maxAttempts, artifactName, tools }) => [
      number,
      kind,
      name,
      mode,
      gateMode,
      maxAttempts,
      artifactName,
      tools.join(),
    ]),
  ])

export function usePipelineFile(project: Project | null): PipelineFile {
  const id = project?.id
  const { pipeline } = window.plovin!
  const file: Loaded<PipelineFileState> = useApi(
    'pipeline.pipelineFileState',
    // Once something is known, only a fresh comparison says something new.
    id && (() => pipeline.pipelineFileState(id, file.data !== null)),
    [id],
    {
      asOf: project ? pipelineKey(project) : undefined,
      keep: false,
      follow: take =>
        pipeline.onPipelineFile(next => {
          if (next.projectId === id) take(next)
        }),
    },
  )
  return { state: file.data, loading: file.loading || file.refreshing, refresh: file.reload }
}
