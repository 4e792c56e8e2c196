// What the stages may use of Pen.dev: the design file, and the document that the application shows.

export { penInstalled, penRunning, penServer, penStatus } from './app'
export { sameDocument, withMarker } from './document'
export { ensurePenFile, openPenFile, restoreLive, writeLive } from './file'
export {
  DESIGN_DIR,
  type LivePen,
  type OpenPen,
  PEN_FILE,
  PenError,
  type PenFile,
  type PenOptions,
  type ReadBack,
  THUMBS_DIR,
} from './records'
export { withPen } from './session'
