/** The project’s stages under each other, at most one of them open. */
import { useNavigate } from 'react-router'
import type { Artifact, Project } from '../../../../main/session/records'
import { hasStageScreen, stagePath } from '../../../ui/format'
import { stageOutput, stageTools, type ToolStatuses } from './rules'
import styles from './stage-list.module.css'
import { StagePanel } from './stage-panel'
import { StageRow } from './stage-row'
import { chipsFor } from './tool-statuses'

interface StageListProps {
  project: Project
  artifacts: readonly Artifact[]
  statuses: ToolStatuses
  /** The number of the open stage. */
  expanded: number | null
  /**
   * Gets null when the open stage is toggled, otherwise the number of the toggled one, which takes
   * the place of the stage open before. The list keeps no state of its own for this.
   */
  onExpand: (stageNumber: number | null) => void
  /** Has to load the project again. */
  onChanged: () => void
}

/**
 * The tools and output of each row are worked out anew on every render from the props. The refresh
 * key joins four fields into one string, so a change in any of them, such as a new current run,
 * tells the panel to look for news of the run. A stage without a screen gets no onOpen.
 */
export function StageList({ project, artifacts, statuses, expanded, onExpand, onChanged }: StageListProps) {
  const navigate = useNavigate()
  return (
    <div className={styles.list}>
      {project.stages.map(stage => {
        const isOpen = stage.number === expanded
        return (
          <StageRow
            key={stage.number}
            stage={stage}
            output={stageOutput(stage, artifacts)}
            chips={chipsFor(stageTools(stage, statuses), statuses)}
            expanded={isOpen}
            onToggle={() => onExpand(isOpen ? null : stage.number)}
            onOpen={hasStageScreen(stage) ? () => navigate(stagePath(stage)) : undefined}
          >
            <StagePanel
              project={project}
              stage={stage}
              refreshKey={[project.lastActivity, stage.status, stage.currentRunId, stage.lastRunAt].join('|')}
              onChanged={onChanged}
              statuses={statuses}
            />
          </StageRow>
        )
      })}
    </div>
  )
}
