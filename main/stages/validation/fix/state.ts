// What is known of a project's automatic fixes, and what the screen shows of them.

import { AUTO_MAX, autoFixOf, SHOWN_NOTES } from '../../common/auto-fix'
import { projectFile } from '../../common/project-file'
import { AUTOPILOT, type Stage09Memory } from '../memory'
import type { ValidationFixNote, ValidationFixView } from '../records'

export const fixes = autoFixOf<ValidationFixNote>(projectId =>
  projectFile('stage09', projectId, 'autofix.json'),
)

/** Only where the user says so. */
export const isOn = ({ project }: Pick<Stage09Memory, 'project'>): boolean =>
  fixes.of(project.id).chosen === true

// ── What the agent has asked ─────────────────────────────────────────────────────────────────────────────────────

/** The agent waits for an answer as long as nothing newer has happened. */
export function openQuestion({ project }: Pick<Stage09Memory, 'project'>): ValidationFixView['question'] {
  const newest = fixes.of(project.id).trail.at(-1)
  if (newest?.source !== 'agent' || newest.outcome !== 'asked') return null
  const { at, title, detail, message } = newest
  return { at, title, text: detail.trim() || title, message: message?.trim() || null }
}

export interface Guidance {
  question: string
  answer: string
}

const KEPT_ANSWERS = 3
const answers = new Map<string, Guidance[]>()

/** What the user has answered, until the validation passes or the application ends. */
export const guidanceOf = (projectId: string): readonly Guidance[] => answers.get(projectId) ?? []

export const addGuidance = (projectId: string, guidance: Guidance): unknown =>
  answers.set(projectId, [...guidanceOf(projectId), guidance].slice(-KEPT_ANSWERS))

export const forgetGuidance = (projectId: string): unknown => answers.delete(projectId)

export function viewFixes(record: Stage09Memory): ValidationFixView {
  const { attempts, trail } = fixes.of(record.project.id)
  const active = record.sideWork.get(AUTOPILOT)?.work ?? null
  return {
    enabled: isOn(record),
    max: AUTO_MAX,
    active,
    trail: trail.slice(-SHOWN_NOTES),
    // Before the first one is counted, and after the last, something still goes on.
    attempts: active ? Math.max(1, attempts) : attempts,
    question: active ? null : openQuestion(record),
  }
}
