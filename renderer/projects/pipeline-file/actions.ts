/** The two ways out when the pipeline file and the project differ: follow the file, or overwrite it. */
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import type { PipelineFileState } from '../../../main/pipeline/pipeline-file/records'
import type { Project } from '../../../main/session/records'
import { useAction } from '../../ui/data'

/** Codes of errors which say that the file or the project has changed since the user has looked at the changes. */
const STALE_FILE_CODES: ReadonlySet<string> = new Set([
  'pipeline_file_changed',
  'template_sync_blocked',
  'conflict',
  'validation_failed',
])

/** `refresh` compares the file with the project again. Both actions answer whether they were carried out. */
export function useFileActions(
  project: Project,
  state: PipelineFileState,
  onChanged: () => void,
  refresh: () => void,
) {
  const { busy, error, run } = useAction<'apply' | 'keep'>()
  return {
    busy,
    error,
    /** Gives the project the pipeline of the file. */
    async apply() {
      const digest = state.file?.digest
      if (!digest) return false
      const result = await run(
        'apply',
        () => window.plovin!.pipeline.applyPipelineFile(project.id, digest),
        `Couldn’t apply ${PIPELINE_FILE_PATH}.`,
      )
      if (result.ok) onChanged()
      else if (STALE_FILE_CODES.has(result.error.code)) refresh()
      return result.ok
    },
    /** Overwrites the file with the project's pipeline, unless it has changed since the user saw it. */
    async keep() {
      const result = await run(
        'keep',
        () => window.plovin!.pipeline.keepPlovinPipeline(project.id, state.file?.blob ?? null),
        `Couldn’t write ${PIPELINE_FILE_PATH}.`,
      )
      return result.ok
    },
  }
}

export type FileActions = ReturnType<typeof useFileActions>
