// What the pull request of a phase says about it: the title, and a text that follows the work.

import { redact } from '../../../core/process'
import type { Stage06Memory } from '../phases/memory'
import { phaseTitle } from '../phases/progress'
import type { PhaseRow, TaskRow } from '../phases/records'
import { taskLabel } from '../tasks/ids'

type Named = { project: Pick<Stage06Memory['project'], 'name'> }

export const prTitle = ({ project }: Named, row: Pick<PhaseRow, 'api'>): string =>
  redact(`${phaseTitle(row)} — ${project.name} MVP`)

export function prBody(
  { project }: Named,
  row: Pick<PhaseRow, 'api' | 'goal' | 'features' | 'tasks'>,
): string {
  const list = (heading: string, lines: string[]) =>
    lines.length ? [`### ${heading}`, ...lines.map(line => `- ${line}`)].join('\n') : ''
  const parts = [
    `${phaseTitle(row)} of the ${project.name} MVP, built with VASK in Plovin Arbenza.`,
    row.goal && `**Goal:** ${row.goal}`,
    list(
      'Features',
      row.features.map(({ name }) => name),
    ),
    list('VASK tasks', row.tasks.map(taskLine)),
    list('Exit criteria', row.api.exitCriteria),
    '---\nApprove the phase in Plovin to merge this pull request; the next phase starts from the merged branch.',
  ]
  return redact(parts.filter(Boolean).join('\n\n'))
}

const ENDED: Partial<Record<TaskRow['status'], string>> = { canceled: ' — skipped', blocked: ' — blocked' }

function taskLine(task: TaskRow): string {
  const { status, title, commit } = task
  const box = status === 'done' ? '[x]' : '[ ]'
  return `${box} ${taskLabel(task)} · ${title}${commit ? ` (${commit.slice(0, 7)})` : ''}${ENDED[status] ?? ''}`
}
