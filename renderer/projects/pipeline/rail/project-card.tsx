/** Which project this is, and where its pipeline comes from. */
import { ArrowLeftRight } from 'lucide-react'
import { PIPELINE_FILE_PATH } from '../../../../common/pipelines'
import type { Project, TemplatePlan } from '../../../../main/session/records'
import { formatDate, shortRepo } from '../../../ui/format'
import { Card, CardTitle, type KVItem, KVList } from '../../../ui/kit'
import { OnlineButton } from '../../../ui/session'
import { versionStep } from '../../changes'
import {
  FileLink,
  FileLinkSkeleton,
  fromFile,
  isVersioned,
  type PipelineFile,
  versionedTitle,
} from '../../pipeline-file'
import { RepositoryAddress } from '../../repository-address'
import { currentIteration, isLoopProject } from '../loop/loop'
import styles from './rail.module.css'

interface ProjectCardProps {
  project: Project
  /** What a newer version of its template would change. Null when there is none. */
  update: TemplatePlan | null
  /**
   * Without it the title has no button beside it.
   */
  onChangePipeline?: () => void
  /**
   * Null when the caller has no pipeline file to offer; the rows are then worked out from the
   * project alone.
   */
  pipelineFile: PipelineFile | null
  /** Has to load the project again. */
  onChanged: () => void
}

/**
 * The card fetches nothing to fill its rows: projectFacts derives them from the props at each
 * render, so a moved repository address shows once onChanged has brought in a new project.
 */
export function ProjectCard({
  project,
  update,
  onChangePipeline,
  pipelineFile,
  onChanged,
}: ProjectCardProps) {
  return (
    <Card role="group" aria-label="Project" className={styles.card}>
      <CardTitle aside={onChangePipeline && <ChangePipeline onClick={onChangePipeline} />}>Project</CardTitle>
      <p title={project.name} className={styles.projectName}>
        {project.name}
      </p>
      <KVList items={projectFacts(project, update, pipelineFile)} />
      <RepositoryAddress variant="link" projectId={project.id} onMoved={onChanged}>
        Change repository address
      </RepositoryAddress>
    </Card>
  )
}

export const ChangePipeline = ({ onClick }: { onClick: () => void }) => (
  <OnlineButton variant="link" icon={ArrowLeftRight} onClick={onClick}>
    Change pipeline
  </OnlineButton>
)

/**
 * Builds the rows in the order they are listed. The template, pipeline file and iteration rows are
 * spread in from arrays that may be empty, so a row that doesn't apply is left out instead of
 * showing a dash.
 */
function projectFacts(
  project: Project,
  update: TemplatePlan | null,
  pipelineFile: PipelineFile | null,
): KVItem[] {
  const { facts } = project
  // The dash stands in before the value is used twice, so shortRepo and the title both get a
  // string even when there is no repository.
  const repository = facts.repository ?? '—'
  return [
    { key: 'Repository', value: <span title={repository}>{shortRepo(repository)}</span>, mono: true },
    { key: 'Branch', value: facts.branch, mono: true },
    { key: 'Started', value: formatDate(facts.startDate, { withYear: true }) },
    ...pipelineSource(project, update, pipelineFile),
    ...(isLoopProject(project)
      ? [{ key: 'Iteration', value: `Iteration ${currentIteration(project)}` }]
      : []),
    { key: 'Build plan', value: facts.buildPlanPhase || '—' },
    { key: 'Owner', value: facts.owner ?? '—' },
  ]
}

/** The template that the pipeline comes from, and the file that it is kept in. Either can be missing. */
function pipelineSource(
  project: Project,
  update: TemplatePlan | null,
  pipelineFile: PipelineFile | null,
): KVItem[] {
  // Null both when there is no pipeline file object and when its state isn't there yet; the
  // loading flag further down tells these apart.
  const file = pipelineFile?.state ?? null
  const title = versionedTitle(file)
  // Here the file takes the place of the template, so the early return keeps it from being listed
  // a second time under its own key.
  if (fromFile(project)) {
    const link = <FileLink state={file} label={`From ${PIPELINE_FILE_PATH}`} title={title} />
    return [{ key: 'Template', value: link }]
  }

  // Stays empty when the project has neither a template name nor a versioned file, and the caller
  // then adds no row.
  const items: KVItem[] = []
  if (project.templateName) items.push({ key: 'Template', value: templateLabel(project, update) })
  if (isVersioned(project, file)) {
    // The skeleton is only for a first load. Once there is a state, a refresh keeps showing the
    // link to it.
    const isLoading = pipelineFile?.loading && !file
    const link = isLoading ? <FileLinkSkeleton /> : <FileLink state={file} title={title} />
    items.push({ key: 'Pipeline file', value: link, mono: true })
  }
  return items
}

function templateLabel({ templateName, templateVersion }: Project, update: TemplatePlan | null) {
  // Version 3 of a template named Web gives “Web v3”; without a version it is just “Web”. The
  // caller checks templateName first, as a null would be printed as the word.
  const name = templateVersion ? `${templateName} v${templateVersion}` : `${templateName}`
  if (!update) return name
  return (
    <span title={`${update.templateName}: ${versionStep(update)} available`}>
      {name}
      <span role="img" aria-label="Update available" className={styles.update} />
    </span>
  )
}
