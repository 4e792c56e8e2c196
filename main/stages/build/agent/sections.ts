// The parts that the prompts of all turns are made of.

type Part = string | false | null | undefined

/** With a blank line between them; those that are empty are left out. */
export const sections = (...parts: Part[]): string => parts.filter(Boolean).join('\n\n')

/** A heading and its points; empty without any. */
export const points = (heading: string, list: readonly string[]): string =>
  list.length ? [heading, ...list.map(item => `- ${item}`)].join('\n') : ''

export const NO_GIT =
  'Never run git commands that change history, branches, the index or the working tree’s state (commit, push, checkout, switch, reset, rebase, merge, stash, restore, clean, branch, tag), and never use gh.'

export const NO_LEFTOVERS = 'Leave no servers, watchers or other background processes running.'

/** What the user answers stands in the run's log, which others read. */
export const NO_SECRETS =
  'Never ask for the value of a password, key or token, and never write one down. When the work needs one, name the variable that the user has to add in Plovin’s Settings.'
