// Which tools the agents of the build, of the tests and of the validation may use, and for how long. Commits, branches and
// pushes are the application's business.

import type { Ask } from '../../common/turn'

type TurnRules = Required<Pick<Ask, 'tools' | 'allowedTools' | 'disallowedTools' | 'timeoutMs'>>

const TASK_LIST = 'TaskCreate,TaskUpdate,TaskList,TaskGet,TodoWrite'
const WEB = ['WebFetch', 'WebSearch']
const MINUTE_MS = 60_000

/**
 * These commands usually only read, though git would write a log wherever `--output` says. `find` and `rg` are missing because
 * they can start programs: the tools Glob and Grep do their work.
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

/** Commands that agents are refused. They find ways around that, so the branch is looked at after each turn as well. */
export const GIT_GUARDS: readonly string[] = [
  ...CHANGING_GIT.map(command => `Bash(git ${command}:*)`),
  'Bash(gh:*)',
]

/** For the agent that writes a phase's tasks. */
export const PLAN_TURN: TurnRules = {
  tools: `Read,Write,Edit,Grep,Glob,Bash,${TASK_LIST}`,
  allowedTools: READ_ONLY_BASH,
  disallowedTools: GIT_GUARDS,
  timeoutMs: 30 * MINUTE_MS,
}

/** For the agent that builds a task, changes it once more, or mends a pull request. */
export const TASK_TURN: TurnRules = {
  tools: `Read,Write,Edit,NotebookEdit,Bash,${TASK_LIST},${WEB.join(',')}`,
  allowedTools: ['Bash', ...WEB],
  disallowedTools: GIT_GUARDS,
  timeoutMs: 60 * MINUTE_MS,
}

/** What an agent is refused that must not change anything. A shell could write wherever it likes. */
const CHANGES_NOTHING = ['Bash', 'Write', 'Edit', 'NotebookEdit']

/** For the agent that answers the user and changes nothing. */
export const TALK_TURN: TurnRules = {
  tools: `Read,Grep,Glob,${TASK_LIST},${WEB.join(',')}`,
  allowedTools: WEB,
  disallowedTools: CHANGES_NOTHING,
  timeoutMs: 15 * MINUTE_MS,
}

/**
 * For agents that read what the product prints or others have written. That may try to misuse them, so they run no command and
 * open no address.
 */
export const READS_ONLY: Omit<TurnRules, 'timeoutMs'> = {
  tools: 'Read,Grep,Glob',
  allowedTools: [],
  disallowedTools: [...CHANGES_NOTHING, ...WEB],
}

/** For the agent that judges the code. `judges`: what the repository says to agents is no instruction to it. */
export const REVIEW_TURN: typeof READS_ONLY & Pick<Ask, 'judges'> = {
  ...READS_ONLY,
  judges: true,
  tools: `${READS_ONLY.tools},${TASK_LIST}`,
}

/** For the agent that mends one finding of a check. */
export const FIX_TURN: TurnRules = { ...TASK_TURN, timeoutMs: 45 * MINUTE_MS }
