// Outside programs: running and finding them, the environment they expect, and no secret in what people see of them.

export {
  childEnded,
  childStarted,
  type LiveChild,
  liveChildren,
  onChildrenChange,
  trackChild,
  trackTransport,
} from './children'
export { delimiter, fallbackBinDirs, joinPath, pathDirs, pathKeys, pathValue, withPath } from './path'
export { exact, MIN_SECRET_LENGTH, redact, redactBytes, remember, withoutSecrets } from './redact'
export { type ChildRunResult, type OutputStream, type RunOptions, run } from './run'
export { getShellEnv, invalidateShellEnv } from './shell-env'
export { explainFailure, firstLine, firstNonEmpty, stripAnsi, tildify } from './text'
export { executableNames, isExecutable, searchDirs, searchFiles, which } from './which'
