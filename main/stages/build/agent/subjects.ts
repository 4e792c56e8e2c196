// The subjects of commits: what the agent proposes, when it is a conventional one, or else one made of the task.

import { taskLabel } from '../tasks/ids'
import type { TaskFile } from '../tasks/records'

const LONGEST = { subject: 100, scope: 30 }

const CONVENTIONAL = /^(?:feat|fix|test|chore|refactor|docs|build|ci|perf|style)(?:\([\w./-]+\))?!?: \S.{2,}$/

const TYPE_OF_AREA = new Map([
  ['qa', 'test'],
  ['infra', 'chore'],
  ['observability', 'chore'],
])

/** The proposed one, or else the other, as long as a subject may be. */
export const subjectOr = (proposed: string | null, other: string): string =>
  proposed && proposed.length <= LONGEST.subject && CONVENTIONAL.test(proposed)
    ? proposed
    : other.slice(0, LONGEST.subject)

/** "Add tests" is "add tests", and "API keys" stays. */
export const uncapitalized = (text: string): string =>
  text.replace(/^\p{Lu}(?!\p{Lu})/u, first => first.toLowerCase())

const scopeOf = ({ feature }: Pick<TaskFile, 'feature'>) =>
  feature ? `(${feature.slice(0, LONGEST.scope)})` : ''

export const commitSubject = (
  task: Pick<TaskFile, 'area' | 'feature' | 'title'>,
  proposed: string | null,
): string => {
  const type = TYPE_OF_AREA.get(task.area ?? '') ?? 'feat'
  return subjectOr(proposed, `${type}${scopeOf(task)}: ${uncapitalized(task.title)}`)
}

export const reworkSubject = (
  task: Pick<TaskFile, 'feature' | 'vaskId' | 'title'>,
  proposed: string | null,
): string => subjectOr(proposed, `fix${scopeOf(task)}: rework ${taskLabel(task)} as requested`)
