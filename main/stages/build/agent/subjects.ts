// The subjects of commits: the one that the agent proposes when it is a conventional one, or else one made from the task.

import { taskLabel } from '../tasks/ids'
import type { TaskFile } from '../tasks/records'

/** In characters. */
const LONGEST = { subject: 100, scope: 30 }

/** "feat(cart): add items" */
const CONVENTIONAL = /^(?:feat|fix|test|chore|refactor|docs|build|ci|perf|style)(?:\([\w./-]+\))?!?: \S.{2,}$/

const TYPE_OF_AREA = new Map([
  ['qa', 'test'],
  ['infra', 'chore'],
  ['observability', 'chore'],
])

/** The proposed subject when it can be used, else `fallback`, shortened to the length of a subject. */
export const subjectOr = (proposed: string | null, fallback: string): string =>
  proposed && proposed.length <= LONGEST.subject && CONVENTIONAL.test(proposed)
    ? proposed
    : fallback.slice(0, LONGEST.subject)

/** "Add tests" becomes "add tests", and "API keys" stays. */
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
