/** The pipeline file of a repository that no project is made from yet. */
import { useEffect, useState } from 'react'
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import type { RepositoryPipelineFile } from '../../../main/pipeline/pipeline-file/records'
import { ask } from '../../ui/data'
import { InlineAlert } from '../../ui/kit'
import { IssueList } from './issue-list'
import styles from './pipeline-file.module.css'

/** Who goes through a list of repositories doesn't have every one of them read. */
const REPOSITORY_FILE_DELAY_MS = 300

/** The repository as "owner/name". Without a branch, its default one is read. */
export function useRepositoryPipelineFile(repository: string | null, branch: string | null) {
  const wanted = repository && JSON.stringify([repository, branch?.trim() ?? ''])
  const [answer, setAnswer] = useState<{ to: string; file: RepositoryPipelineFile | null } | null>(null)
  useEffect(() => {
    if (!wanted) return
    let current = true
    const [name, ref] = JSON.parse(wanted) as [string, string]
    const timer = setTimeout(async () => {
      const result = await ask(() => window.plovin!.pipeline.repositoryPipelineFile(name, ref))
      if (current) setAnswer({ to: wanted, file: result.ok ? result.data : null })
    }, REPOSITORY_FILE_DELAY_MS)
    return () => {
      current = false
      clearTimeout(timer)
    }
  }, [wanted])
  const answered = answer?.to === wanted
  return { file: answered ? answer!.file : null, loading: Boolean(wanted) && !answered }
}

export interface RepositoryFileProblemsProps {
  file: Extract<RepositoryPipelineFile, { status: 'invalid' }>
  /** What happens instead. */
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
