import { shownStatus } from '../../../common/whose-turn'
import type { Project } from '../../../main/session/records'

/** The stage that waits for the user, else the one that the pipeline is at. */
export const defaultSelectedStage = ({ stages, currentStage }: Pick<Project, 'stages' | 'currentStage'>) =>
  stages.find(stage => shownStatus(stage) === 'needs_review')?.number ?? currentStage
