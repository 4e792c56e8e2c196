// Desktop applications and the browser on the user's machine: where they are, and how to ask about them.

export { type Chrome, chromeCandidates, findChrome, newestVersionDir } from './chrome'
export {
  appCandidates,
  type DesktopApp,
  dockerDesktopPath,
  FIGMA,
  firstExisting,
  nativePath,
  OBSIDIAN,
  OLLAMA,
  orbStackPath,
  PEN,
  resourcesDir,
} from './locations'
export { fileVersionQuery, runningQuery, shortVersion } from './queries'
export { isRunning } from './running'
