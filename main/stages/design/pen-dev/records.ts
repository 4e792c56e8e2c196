// The types for work with Pen.dev: the design file, the document that the application shows, and what can be done there.

import { Failed, newFailure, type WayOn } from '../../../core/result'
import type { ScreensInventory, ShownScreen } from '../screen-flow/records'
import type { Frame } from './scripts'

export const PEN_FILE = '.vask/design/design.pen'
export const THUMBS_DIR = '.vask/design/thumbs'

/** The document as Pen.dev showed it when it was last read back. */
export interface LivePen {
  /** As bytes that threads share: to copy a text of many megabytes to a thread and back would hold up everything else. */
  text: Uint8Array
  /** The digest of the design file at that moment. Null: there was none. */
  fileDigest: string | null
  /** Whether the file held the same document at that moment. */
  saved: boolean
}

export interface PenFile {
  /** The folder of the checkout. */
  checkout: string
  projectId: string
  /** What Pen.dev has shown last. Null: this process hasn't read it yet. */
  live: LivePen | null
  /** Gives the design as it was last uploaded. Null: it never was. */
  uploaded(): Promise<string | null>
}

export interface PenOptions {
  /** Whether Pen.dev may be started, and the file be opened in it. */
  launch: boolean
  signal?: AbortSignal
  /** Hears what is being waited for, for the screen. */
  say?(activity: string): void
  /**
   * Called when the document had to be opened anew. "application": Pen.dev wasn't running, so what was drawn there and not saved is gone.
   * "document": the document may only have been behind another one.
   */
  onReopened?(part: 'application' | 'document'): void
}

export interface ReadBack {
  inventory: ScreensInventory<ShownScreen>
  live: LivePen
}

export interface OpenPen {
  /** Runs a script in the project's document, and gives the JSON that it prints behind "PLOVIN:". */
  execute<T>(script: string, timeoutMs?: number): Promise<T>
  /** The frames that aren't within another one. */
  frames(): Promise<Frame[]>
  /**
   * Reads the screens, and makes new pictures of them. With `earlierScreens`, frames of screens that `inventory` doesn't list are read, too:
   * those that are among them keep their names.
   */
  readBack(inventory: ScreensInventory, earlierScreens?: readonly ShownScreen[]): Promise<ReadBack>
}

/**
 * "unreachable": Pen.dev isn't there, or doesn't answer. "wrong_document": the project's design is closed, or another one is shown. "failed":
 * all else, as when the work was stopped.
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

  /** Whether Pen.dev is there, but didn't answer in time. */
  readonly isSilent: boolean
}

/** For errors that the user mends by opening the design. */
export const IN_DESIGN: { way: WayOn } = { way: { open: 'design' } }
