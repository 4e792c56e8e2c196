// The state of a project's automatic fixes: whether they are on, how many were tried, and what the agent has asked the user.

import { AUTO_MAX, autoFixOf, SHOWN_NOTES } from '../../common/auto-fix'
import { projectFile } from '../../common/project-file'
import { AUTOPILOT, type Stage09Memory } from '../memory'
import type { ValidationFixNote, ValidationFixView } from '../records'

export const autoFixes = autoFixOf<ValidationFixNote>(projectId =>
  projectFile('stage09', projectId, 'autofix.json'),
)

/** Automatic fixes are off until the user switches them on. */
export const isAutoFixOn = ({ project }: Pick<Stage09Memory, 'project'>): boolean =>
  autoFixes.stateOf(project.id).chosen === true

// ── What the agent has asked ─────────────────────────────────────────────────────────────────────────────────────

/** The agent's question, if it is the newest note. When anything has happened since, it doesn't wait for an answer any more. */
export function openQuestion({ project }: Pick<Stage09Memory, 'project'>): ValidationFixView['question'] {
  const newest = autoFixes.stateOf(project.id).trail.at(-1)
  if (newest?.source !== 'agent' || newest.outcome !== 'asked') return null
  const { at, title, detail, message } = newest
  return { at, title, text: detail.trim() || title, message: message?.trim() || null }
}

export interface Guidance {
  question: string
  answer: string
}

const KEPT_ANSWERS = 3
const guidanceByProject = new Map<string, Guidance[]>()

/** The user's answers, which the agent reads in later turns. They are kept until the validation passes or the application ends. */
export const guidanceOf = (projectId: string): readonly Guidance[] => guidanceByProject.get(projectId) ?? []

export const addGuidance = (projectId: string, guidance: Guidance): unknown =>
  guidanceByProject.set(projectId, [...guidanceOf(projectId), guidance].slice(-KEPT_ANSWERS))

export const forgetGuidance = (projectId: string): unknown => guidanceByProject.delete(projectId)

export function viewFixes(record: Stage09Memory): ValidationFixView {
  const { attempts, trail } = autoFixes.stateOf(record.project.id)
  const active = record.sideWork.get(AUTOPILOT)?.work ?? null
  return {
    enabled: isAutoFixOn(record),
    max: AUTO_MAX,
    active,
    trail: trail.slice(-SHOWN_NOTES),
    // Work may go on before the first attempt is counted. The screen then already shows the first.
    attempts: active ? Math.max(1, attempts) : attempts,
    question: active ? null : openQuestion(record),
  }
}
