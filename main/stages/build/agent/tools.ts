// What the agents of stages 06, 07 and 09 may use, and for how long. Commits, branches and pushes are the application's.

import type { Ask } from '../../common/turn'

type TurnRules = Required<Pick<Ask, 'tools' | 'allowedTools' | 'disallowedTools' | 'timeoutMs'>>

const TASK_LIST = 'TaskCreate,TaskUpdate,TaskList,TaskGet,TodoWrite'
const WEB = ['WebFetch', 'WebSearch']
const MINUTE_MS = 60_000

/**
 * These commands only read, as long as nobody asks them for more: git writes a log wherever `--output` says. `find` and
 * `rg` could start programs: the tools Glob and Grep do their work.
 */
const READ_ONLY_BASH: readonly string[] = [
  'ls',
  'grep',
  'cat',
  'head',
  'tail',
  'wc',
  'tree',
  'git log',
  'git status',
  'git diff',
  'git show',
  'git ls-files',
].map(command => `Bash(${command}:*)`)

const CHANGING_GIT = [
  'commit',
  'push',
  'checkout',
  'switch',
  'reset',
  'rebase',
  'merge',
  'stash',
  'restore',
  'clean',
  'branch',
  'tag',
  'cherry-pick',
  'revert',
  'am',
  'worktree',
  'remote',
  'config',
]

/** Agents find ways around them: what counts is where the branch stands after the turn. */
export const GIT_GUARDS: readonly string[] = [
  ...CHANGING_GIT.map(command => `Bash(git ${command}:*)`),
  'Bash(gh:*)',
]

/** Writes the tasks of a phase. */
export const PLAN_TURN: TurnRules = {
  tools: `Read,Write,Edit,Grep,Glob,Bash,${TASK_LIST}`,
  allowedTools: READ_ONLY_BASH,
  disallowedTools: GIT_GUARDS,
  timeoutMs: 30 * MINUTE_MS,
}

/** Builds a task, changes it once more, or mends a pull request. */
export const TASK_TURN: TurnRules = {
  tools: `Read,Write,Edit,NotebookEdit,Bash,${TASK_LIST},${WEB.join(',')}`,
  allowedTools: ['Bash', ...WEB],
  disallowedTools: GIT_GUARDS,
  timeoutMs: 60 * MINUTE_MS,
}

/** Without a shell it can't write, wherever that may be. */
const CHANGES_NOTHING = ['Bash', 'Write', 'Edit', 'NotebookEdit']

/** Answers the user, and changes nothing. */
export const TALK_TURN: TurnRules = {
  tools: `Read,Grep,Glob,${TASK_LIST},${WEB.join(',')}`,
  allowedTools: WEB,
  disallowedTools: CHANGES_NOTHING,
  timeoutMs: 15 * MINUTE_MS,
}

/** An agent that reads what the product prints or others have written runs no command and opens no address. */
export const READS_ONLY: Omit<TurnRules, 'timeoutMs'> = {
  tools: 'Read,Grep,Glob',
  allowedTools: [],
  disallowedTools: [...CHANGES_NOTHING, ...WEB],
}

/** Judges the code, whose own words may ask for anything. */
export const REVIEW_TURN: typeof READS_ONLY & Pick<Ask, 'judges'> = {
  ...READS_ONLY,
  judges: true,
  tools: `${READS_ONLY.tools},${TASK_LIST}`,
}

/** Mends one finding of a check. */
export const FIX_TURN: TurnRules = { ...TASK_TURN, timeoutMs: 45 * MINUTE_MS }
