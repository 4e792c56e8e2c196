/** The link to the pipeline file among the facts about a project. */
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import type { PipelineFileState } from '../../../main/pipeline/pipeline-file/records'
import { SkeletonBar, SkeletonBlock } from '../../ui/kit'
import styles from './pipeline-file.module.css'

interface FileLinkProps {
  state: PipelineFileState | null
  label?: string
  title?: string
}

/** Leads to the file's page, when its host has one. */
export const FileLink = ({ state, label = PIPELINE_FILE_PATH, title }: FileLinkProps) =>
  state?.fileUrl ? (
    <a href={state.fileUrl} target="_blank" rel="noreferrer" title={title} className={styles.link}>
      {label}
    </a>
  ) : (
    <span title={title}>{label}</span>
  )

export const FileLinkSkeleton = () => (
  <SkeletonBlock label={`Checking ${PIPELINE_FILE_PATH}`} className={styles.placeholder}>
    <SkeletonBar />
  </SkeletonBlock>
)
