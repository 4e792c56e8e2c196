/** Whether a project takes its pipeline from the repository that it is made from, when that brings one along. */
import type { RepositoryPipelineFile } from '../../../main/pipeline/pipeline-file/records'
import type { PipelineTemplate } from '../../../main/session/records'
import { counted } from '../../ui/format'
import { SkeletonBar, SkeletonBlock } from '../../ui/kit'
import { BUILT_IN_CHOICE } from '../new-project/template-choice'
import {
  FROM_REPOSITORY_TITLE,
  fallbackNote,
  RepositoryFileProblems,
  repositoryFileSummary,
} from '../pipeline-file'
import { ChoiceOfTwo } from './choice-of-two'
import styles from './import.module.css'

/**
 * 'file' is a preference, not a promise: the form sends the repository's file only if it is also
 * valid. The value may therefore stay 'file' for a repository that brings none.
 */
export type PipelineFrom = 'file' | 'template'

interface PipelineChoiceProps {
  file: RepositoryPipelineFile | null
  loading: boolean
  /**
   * When null, the card names the built-in pipeline, in line with the import, which then asks for
   * the "standard" template.
   */
  template: PipelineTemplate | null
  value: PipelineFrom
  onChange: (from: PipelineFrom) => void
  disabled: boolean
}

export function PipelineChoice({ file, loading, template, value, onChange, disabled }: PipelineChoiceProps) {
  // Comes first because `file` says nothing yet. The form doesn't allow importing during this time
  // either.
  if (loading) {
    return (
      <SkeletonBlock label="Looking for the repository’s pipeline">
        <SkeletonBar className={styles.headingBar} />
        <div className={styles.two}>
          <SkeletonBar className={styles.cardBar} />
          <SkeletonBar className={styles.cardBar} />
        </div>
      </SkeletonBlock>
    )
  }
  // There is nothing to choose with a file that can't be used. Its problems are shown, along with
  // a note on what the project gets instead.
  if (file?.status === 'invalid') {
    return <RepositoryFileProblems file={file} fallback={fallbackNote(template?.name ?? null)} />
  }
  // Covers a missing file as well as any other status. The project then gets the template's
  // pipeline.
  if (file?.status !== 'valid') return null

  const summary = repositoryFileSummary(file)
  // Each warning counts as one thing left out. With none, the description is the summary alone;
  // with two, their count follows it.
  const omittedCount = file.warnings.length
  return (
    <ChoiceOfTwo
      label="Pipeline"
      value={value}
      onChange={onChange}
      disabled={disabled}
      options={[
        {
          value: 'file',
          title: FROM_REPOSITORY_TITLE,
          description: omittedCount ? `${summary} · ${counted(omittedCount, 'thing')} left out` : summary,
        },
        {
          value: 'template',
          title: 'Workspace default template',
          description: template
            ? `${template.name} · ${counted(template.stages.length, 'stage')}`
            : BUILT_IN_CHOICE,
        },
      ]}
    />
  )
}
