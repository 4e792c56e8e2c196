// The design file in the checkout.

import type { LivePen, PenFile } from './records'

export async function ensurePenFile(_: PenFile): Promise<void> {}

export async function restoreLive({ live }: PenFile): Promise<LivePen | null> {
  return live
}

/**
 * Puts what Pen.dev showed into the file, which is what is committed then. Rejects when the file has changed since.
 * Answers with what is to be kept in place of `live`.
 */
export async function writeLive(_: PenFile, live: LivePen): Promise<LivePen> {
  return live
}

/** For people: opens the file in Pen.dev. Rejects with a PenError. Answers with what is to be kept as `live`. */
export async function openPenFile({ live }: PenFile): Promise<LivePen | null> {
  return live
}
