// Writes the title and the text of a phase's pull request. The text is written anew while the work goes on.

import { redact } from '../../../core/process'
import type { Stage06Memory } from '../phases/memory'
import { phaseTitle } from '../phases/progress'
import type { PhaseRow, TaskRow } from '../phases/records'
import { taskLabel } from '../tasks/ids'

type ProjectName = { project: Pick<Stage06Memory['project'], 'name'> }

export const prTitle = ({ project }: ProjectName, row: Pick<PhaseRow, 'api'>): string =>
  redact(`${phaseTitle(row)} — ${project.name} MVP`)

export function prBody(
  { project }: ProjectName,
  row: Pick<PhaseRow, 'api' | 'goal' | 'features' | 'tasks'>,
): string {
  const featureNames = row.features.map(({ name }) => name)
  const parts = [
    `${phaseTitle(row)} of the ${project.name} MVP, built with VASK in Plovin Arbenza.`,
    row.goal && `**Goal:** ${row.goal}`,
    sectionWith('Features', featureNames),
    sectionWith('VASK tasks', row.tasks.map(taskLine)),
    sectionWith('Exit criteria', row.api.exitCriteria),
    '---\nApprove the phase in Plovin to merge this pull request; the next phase starts from the merged branch.',
  ]
  return redact(parts.filter(Boolean).join('\n\n'))
}

/** A heading with a list below it. Empty when the list is. */
const sectionWith = (heading: string, lines: readonly string[]): string =>
  lines.length ? [`### ${heading}`, ...lines.map(line => `- ${line}`)].join('\n') : ''

const ENDED: Partial<Record<TaskRow['status'], string>> = { canceled: ' — skipped', blocked: ' — blocked' }

/** "[x] VASK-7 · Sign in (1a2b3c4)" */
function taskLine(task: TaskRow): string {
  const { status, title, commit } = task
  const box = status === 'done' ? '[x]' : '[ ]'
  const sha = commit ? ` (${commit.slice(0, 7)})` : ''
  return `${box} ${taskLabel(task)} · ${title}${sha}${ENDED[status] ?? ''}`
}
