/** A project’s pipeline as a list of its stages, with what belongs to the project beside it. */
import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { Artifact, Project } from '../../../main/session/records'
import type { Loaded } from '../../ui/data'
import type { PipelineFile } from '../pipeline-file'
import styles from './overview.module.css'
import { ContextRail } from './rail/context-rail'
import type { ToolStatuses } from './stages/rules'
import { StageList } from './stages/stage-list'

interface ListViewProps {
  project: Project
  artifacts: Loaded<Artifact[]>
  statuses: ToolStatuses
  /** The number of the open stage. */
  expanded: number | null
  onExpand: (stageNumber: number | null) => void
  /** Has to load the project again. */
  onChanged: () => void
  onChangePipeline: () => void
  pipelineFile?: PipelineFile
  /** The head of the page. */
  children: ReactNode
}

export function ListView({
  project,
  artifacts,
  statuses,
  expanded,
  onExpand,
  onChanged,
  onChangePipeline,
  pipelineFile,
  children,
}: ListViewProps) {
  const navigate = useNavigate()
  return (
    <div className={styles.room}>
      <div className={styles.overview}>
        <div className={styles.main}>
          {children}
          <StageList
            project={project}
            artifacts={artifacts.data ?? []}
            statuses={statuses}
            expanded={expanded}
            onExpand={onExpand}
            onChanged={onChanged}
          />
        </div>
        <ContextRail
          project={project}
          artifacts={artifacts}
          statuses={statuses}
          pipelineFile={pipelineFile}
          onViewArtifacts={() => navigate('/artifacts')}
          onChanged={onChanged}
          onChangePipeline={onChangePipeline}
        />
      </div>
    </div>
  )
}
