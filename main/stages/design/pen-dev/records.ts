// What the stage keeps of the design that Pen.dev shows, and what it can do there.

import { Failed, newFailure, type WayOn } from '../../../core/result'
import type { ScreensInventory, ShownScreen } from '../screen-flow/records'
import type { Frame } from './scripts'

export const PEN_FILE = '.vask/design/design.pen'
export const THUMBS_DIR = '.vask/design/thumbs'

/** The document as Pen.dev showed it when it was last read back. */
export interface LivePen {
  /** As bytes that threads share: a text of many megabytes would hold up everything else on its way to one and back. */
  text: Uint8Array
  /** The digest of the file at that moment; null: there was none. */
  disk: string | null
  /** The file held the same document then. */
  saved: boolean
}

export interface PenFile {
  /** The folder of the checkout. */
  checkout: string
  projectId: string
  live: LivePen | null
  /** The text of the stage's document, as last uploaded. Null: there is none. */
  uploaded(): Promise<string | null>
}

export interface PenOptions {
  /** Pen.dev may be started, and the file opened in it. */
  launch: boolean
  signal?: AbortSignal
  say?(activity: string): void
  /**
   * The document was opened anew. When Pen.dev itself wasn't running, what was drawn there and not saved is gone; else it may
   * only have been behind another one.
   */
  reopened?(what: 'application' | 'document'): void
}

export interface ReadBack {
  inventory: ScreensInventory<ShownScreen>
  live: LivePen
}

export interface OpenPen {
  /** Answers with what the script prints behind "PLOVIN:", as JSON. The line that guards the document is put before it. */
  execute<T>(script: string, timeoutMs?: number): Promise<T>
  /** Those that are on no other one. */
  frames(): Promise<Frame[]>
  /**
   * Also makes the thumbnails anew. `known`: the screens before, of which the design may have more than are listed. Without it,
   * only those that are listed count.
   */
  readBack(inventory: ScreensInventory, known?: readonly ShownScreen[]): Promise<ReadBack>
}

/**
 * "unreachable": Pen.dev isn't there or doesn't answer; "wrong_document": it is closed or shows something else;
 * "failed": all else, a stop included.
 */
export class PenError extends Failed {
  constructor(
    message: string,
    readonly code: 'unreachable' | 'wrong_document' | 'failed',
    { way, isSilent = false }: { way?: WayOn; isSilent?: boolean } = {},
  ) {
    super(newFailure(code, message, way))
    this.isSilent = isSilent
  }

  /** Pen.dev is there, and didn't answer in time. */
  readonly isSilent: boolean
}

export const IN_DESIGN: { way: WayOn } = { way: { open: 'design' } }
