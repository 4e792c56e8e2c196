// Desktop applications and the browser on the user's machine: where they are, and how to ask about them.

export { type Chrome, findChrome, newestVersionDir } from './chrome'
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
export { fileVersionQuery, shortVersion } from './queries'
export { isRunning } from './running'
