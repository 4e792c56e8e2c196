// The state of a project's automatic fixes: whether they are on, how many were tried, and the notes about them.

import { AUTO_MAX, autoFixOf, SHOWN_NOTES } from '../../common/auto-fix'
import { projectFile } from '../../common/project-file'
import { AUTOPILOT, type Stage08Memory } from '../memory'
import type { AutoFixNote, AutoFixView } from '../records'

export const autoFixes = autoFixOf<AutoFixNote>(projectId =>
  projectFile('stage08', projectId, 'autofix.json'),
)

/** Automatic fixes are on until the user switches them off. */
export const isAutoFixOn = ({ project }: Pick<Stage08Memory, 'project'>): boolean =>
  autoFixes.stateOf(project.id).chosen !== false

export function viewFixes(record: Stage08Memory): AutoFixView {
  const { attempts, trail } = autoFixes.stateOf(record.project.id)
  const active = record.sideWork.get(AUTOPILOT)?.work ?? null
  return { enabled: isAutoFixOn(record), attempts, max: AUTO_MAX, active, trail: trail.slice(-SHOWN_NOTES) }
}
