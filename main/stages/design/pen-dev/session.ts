// Work in the project's document, as Pen.dev has it open.

import { type OpenPen, PenError, type PenFile, type PenOptions } from './records'

/** Rejects with a PenError. Pen.dev is left as it is afterwards, with the document open. */
export async function withPen<T>(
  _file: PenFile,
  _options: PenOptions,
  _use: (pen: OpenPen) => Promise<T>,
): Promise<T> {
  throw new PenError('design.pen isn’t open in Pen.dev.', 'wrong_document')
}
