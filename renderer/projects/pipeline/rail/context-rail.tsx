/** Beside the pipeline: which project this is, what needs a decision, what there is so far, and what comes next. */
import type { Artifact, Project } from '../../../../main/session/records'
import { type Loaded, useApi } from '../../../ui/data'
import { hasTemplateUpdate, TemplateUpdateCard } from '../../changes'
import { type PipelineFile, PipelineFileCard } from '../../pipeline-file'
import type { ToolStatuses } from '../stages/rules'
import { ArtifactsCard } from './artifacts-card'
import { AnotherIterationCard, NextUpCard, nextUpOf } from './next-up'
import { ProjectCard } from './project-card'
import styles from './rail.module.css'

interface ContextRailProps {
  project: Project
  artifacts: Loaded<Artifact[]>
  onViewArtifacts: () => void
  /** Has to load the project again. */
  onChanged: () => void
  /**
   * When it is left out, the project card shows no button to change the pipeline.
   */
  onChangePipeline?: () => void
  statuses: ToolStatuses
  /**
   * When it is left out, the rail has no card for the file, and the project card gets null
   * instead.
   */
  pipelineFile?: PipelineFile
}

export function ContextRail({
  project,
  artifacts,
  onViewArtifacts,
  onChanged,
  onChangePipeline,
  statuses,
  pipelineFile,
}: ContextRailProps) {
  // A project without a template passes a falsy value in place of the request. The template's id
  // and version are among the dependencies, so a switch to another template or version asks again
  // instead of keeping the answer for the old one.
  const sync = useApi(
    'pipeline.getTemplateSync',
    project.templateId && (() => window.plovin!.pipeline.getTemplateSync(project.id)),
    [project.id, project.templateId, project.templateVersion],
    { asOf: project.lastActivity },
  )
  // One value decides three things below: the mark in the project card, the card that offers the
  // update, and whether the advice on another iteration stays away.
  const update = hasTemplateUpdate(sync.data) ? sync.data : null
  // For the two cards that change the pipeline itself. The sync answer is held apart from the
  // project, so reloading only the project could leave an update on offer that has just been
  // taken.
  const onPipelineChanged = () => {
    sync.reload()
    onChanged()
  }

  const nextUp = nextUpOf(project, statuses)
  // A loop project is left out because it goes on to further iterations by itself, while the card
  // this leads to is for a pipeline that runs once.
  const isReleasedForGood = project.state === 'in_production' && project.pipelineKind !== 'loop'
  return (
    <aside aria-label="Project context" className={styles.rail}>
      <ProjectCard
        project={project}
        update={update}
        onChangePipeline={onChangePipeline}
        pipelineFile={pipelineFile ?? null}
        onChanged={onChanged}
      />
      {pipelineFile && (
        <PipelineFileCard
          project={project}
          state={pipelineFile.state}
          onChanged={onPipelineChanged}
          refresh={pipelineFile.refresh}
        />
      )}
      {update && <TemplateUpdateCard project={project} sync={update} onChanged={onPipelineChanged} />}
      <ArtifactsCard project={project} artifacts={artifacts} onViewAll={onViewArtifacts} />
      {nextUp && <NextUpCard {...nextUp} />}
      {/* It advises to change the template. An update that is there already has a card of its own. */}
      {isReleasedForGood && project.templateId && !update && (
        <AnotherIterationCard templateId={project.templateId} />
      )}
    </aside>
  )
}
