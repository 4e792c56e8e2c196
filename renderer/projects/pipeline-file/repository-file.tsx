/** The pipeline file of a repository that no project is made from yet. */
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import type { RepositoryPipelineFile } from '../../../main/pipeline/pipeline-file/records'
import { useApi, useSettled } from '../../ui/data'
import { InlineAlert } from '../../ui/kit'
import { IssueList } from './issue-list'
import styles from './pipeline-file.module.css'

/** The file is only read when a repository stays chosen for so long, and not while the user walks through the list. */
const REPOSITORY_FILE_DELAY_MS = 300

/** The repository as "owner/name". Without a branch, its default one is read. */
export function useRepositoryPipelineFile(repository: string | null, branch: string | null) {
  const ref = branch?.trim() ?? ''
  const isSettled = useSettled(`${repository} ${ref}`, REPOSITORY_FILE_DELAY_MS)
  const { data: file, loading } = useApi(
    'pipeline.repositoryPipelineFile',
    repository && isSettled && (() => window.plovin!.pipeline.repositoryPipelineFile(repository, ref)),
    [repository, ref],
    { keep: false },
  )
  return { file, loading: loading || (repository !== null && !isSettled) }
}

interface RepositoryFileProblemsProps {
  file: Extract<RepositoryPipelineFile, { status: 'invalid' }>
  /** Says which pipeline the project gets instead. */
  fallback: string
}

export const RepositoryFileProblems = ({ file, fallback }: RepositoryFileProblemsProps) => (
  <InlineAlert tone="warning" title={`The repository’s ${PIPELINE_FILE_PATH} has problems`}>
    {file.issues.length ? (
      <IssueList issues={file.issues} />
    ) : (
      <ul className={styles.issues}>
        <li>{file.message}</li>
      </ul>
    )}
    <p>{fallback}</p>
  </InlineAlert>
)
