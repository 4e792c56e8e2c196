// What the stages may use of Pen.dev: the design file, and the document that the application shows.

export { setDesignWorker, workOnDesign } from './apart'
export { penInstalled, penRunning, penServer, penStatus } from './app'
export { digestOfDesign, penFileDigest, replacePenFile, writeLive } from './file'
export { designsToWait, noteShown, outdatedBy } from './newest'
export { openPenFile, withPen } from './open'
export { matchFrames } from './read-back'
export {
  IN_DESIGN,
  type LivePen,
  type OpenPen,
  PEN_FILE,
  PenError,
  type PenFile,
  type PenOptions,
  THUMBS_DIR,
} from './records'
export { type Frame, type LogoComponent, logoComponents } from './scripts'
