// What the stages may use of Pen.dev: the design file, and the document that the application shows.

export { penInstalled, penRunning, penServer, penStatus } from './app'
export { sameDocument, withMarker } from './document'
export { ensurePenFile, replacePenFile, restoreLive, writeLive } from './file'
export { outdatedBy } from './newest'
export { openPenFile, withPen } from './open'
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
