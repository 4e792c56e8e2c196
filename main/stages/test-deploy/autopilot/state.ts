// What is known of a project's automatic fixes, and what the screen shows of them.

import { AUTO_MAX, autoFixOf, SHOWN_NOTES } from '../../common/auto-fix'
import { projectFile } from '../../common/project-file'
import { AUTOPILOT, type Stage08Memory } from '../memory'
import type { AutoFixNote, AutoFixView } from '../records'

export const fixes = autoFixOf<AutoFixNote>(projectId => projectFile('stage08', projectId, 'autofix.json'))

/** As long as the user doesn't say otherwise. */
export const isOn = ({ project }: Pick<Stage08Memory, 'project'>): boolean =>
  fixes.of(project.id).chosen !== false

export function viewFixes(record: Stage08Memory): AutoFixView {
  const { attempts, trail } = fixes.of(record.project.id)
  const active = record.beside.get(AUTOPILOT)?.work ?? null
  return { enabled: isOn(record), attempts, max: AUTO_MAX, active, trail: trail.slice(-SHOWN_NOTES) }
}
