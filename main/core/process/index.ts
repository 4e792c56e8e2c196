// Outside programs: running and finding them, the environment they expect, and no secret in what people see of them.

export type { OutputStream } from './child'
export {
  type LiveChild,
  liveChildren,
  onChildrenChange,
  signalChildren,
  trackChild,
  trackTransport,
} from './children'
export { endLeftovers, OWN_MARKS } from './leftovers'
export { ownSecrets } from './own-secrets'
export { delimiter, joinPath, pathDirs, pathValue, withPath } from './path'
export { isAlive, listProcesses, stopProcesses } from './processes'
export {
  exact,
  MIN_SECRET_LENGTH,
  masker,
  redact,
  redactBytes,
  redactedInTurns,
  redactLines,
  remember,
  withoutSecrets,
} from './redact'
export { type ChildRunResult, type RunOptions, run } from './run'
export { getShellEnv, invalidateShellEnv } from './shell-env'
export { shellQuoted } from './shell-quoted'
export { type SshFailure, sshFailure, sshOutput } from './ssh-failure'
export { explainFailure, firstLine, firstNonEmpty, lastLine, shortened, stripAnsi, tildify } from './text'
export { executableNames, isExecutable, searchFiles, which } from './which'
