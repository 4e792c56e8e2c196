/** The stage that the pipeline's screen offers first. */
import { shownStatus } from '../../../common/whose-turn'
import type { Project } from '../../../main/session/records'

/** The number of the stage that waits for the user, or else of the one that the pipeline is at. */
export const defaultSelectedStage = ({ stages, currentStage }: Pick<Project, 'stages' | 'currentStage'>) =>
  stages.find(stage => shownStatus(stage) === 'needs_review')?.number ?? currentStage
