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

/** A text that changes when anything of the project does that its pipeline file would contain. */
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
    // The second argument asks for a new comparison. At first, the result of the last one will do.
    id && (() => pipeline.pipelineFileState(id, file.data !== null)),
    [id],
    {
      asOf: project ? pipelineKey(project) : undefined,
      keep: false,
      follow: onNews =>
        pipeline.onPipelineFile(newState => {
          if (newState.projectId === id) onNews(newState)
        }),
    },
  )
  return { state: file.data, loading: file.loading || file.refreshing, refresh: file.reload }
}
