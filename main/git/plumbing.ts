// For whoever writes to a checkout with commands of their own, inside a job of its queue.

export { catchUp, resolveBase, syncBase } from './checkout/base-branch'
export { currentBranch } from './commands/current-branch'
export { dirty } from './commands/dirty'
export { fetch } from './commands/fetch'
export { git, must } from './commands/git'
export { hasRef } from './commands/has-ref'
export { identity } from './commands/identity'
export { isAncestor } from './commands/is-ancestor'
export { sha } from './commands/sha'
export { why } from './commands/why'
