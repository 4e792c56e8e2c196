// Reads, writes and compares whole designs. They may have tens of megabytes, and each step takes seconds then. So all of this can also
// run in a thread, and uses nothing but what it is given.

import { replaceFile } from '../../../../common/node/replace-file'
import {
  digestOfText,
  documentText,
  isSameFile,
  parsePen,
  type ShownDocument,
  sameDocument,
  withMarker,
} from './document'
import type { LivePen } from './records'

/** The content of a design file. */
export type Design = Uint8Array | string

/** What Pen.dev has in memory: each node as the JSON text that it has answered with. As bytes, a thread gets it without a copy. */
export interface ShownNodes extends Omit<ShownDocument, 'children'> {
  nodes: readonly Uint8Array[]
}

const textOf = (design: Design): string =>
  typeof design === 'string'
    ? design
    : Buffer.from(design.buffer, design.byteOffset, design.byteLength).toString()

/** Both threads see these bytes. To copy those of a large design would hold up everything else. */
function sharedBytes(text: string): Uint8Array {
  const bytes = Buffer.from(new SharedArrayBuffer(Buffer.byteLength(text)))
  bytes.write(text)
  return new Uint8Array(bytes.buffer)
}

/** The text of a file that holds what Pen.dev shows. `fileText` is the present one. */
function textShown({ nodes, ...settings }: ShownNodes, fileText: string | null): string {
  const children = nodes.map(node => JSON.parse(textOf(node)))
  return documentText({ ...settings, children }, fileText)
}

interface Target {
  projectId: string
  /** The path that the design is written to. */
  place: string
}

export const DESIGN_WORK = {
  /** How many nodes the design has that aren't within another one. Null: it is no design. */
  countNodes: (design: Design): number | null => parsePen(textOf(design))?.children.length ?? null,

  /** Writes the design with the project's mark. `isInPlace`: it was read from that very file. False: it is no design. */
  mark(design: Design, { projectId, place, isInPlace = false }: Target & { isInPlace?: boolean }): boolean {
    const text = textOf(design)
    const markedText = withMarker(text, projectId)
    if (markedText === null) return false
    const isUnchanged = isInPlace && markedText === text
    if (!isUnchanged) replaceFile(place, markedText)
    return true
  },

  /** Puts what Pen.dev shows into one text, and compares it with the file. */
  readShown(shown: ShownNodes, file: Design | null): LivePen {
    const fileText = file && textOf(file)
    const text = textShown(shown, fileText)
    return {
      text: sharedBytes(text),
      fileDigest: fileText === null ? null : digestOfText(fileText),
      saved: sameDocument(text, fileText),
    }
  },

  /** Whether Pen.dev shows what the file holds. */
  isShown(shown: ShownNodes, file: Design | null): boolean {
    const fileText = file && textOf(file)
    return sameDocument(textShown(shown, fileText), fileText)
  },

  /** Writes what Pen.dev showed into the file. Null: the file has changed since then, or holds the same already. */
  restore(live: LivePen, file: Design, { projectId, place }: Target): LivePen | null {
    const fileText = textOf(file)
    const shownText = textOf(live.text)
    if (digestOfText(fileText) !== live.fileDigest || sameDocument(fileText, shownText)) return null
    const text = withMarker(shownText, projectId)
    if (text === null) return null
    replaceFile(place, text)
    return { text: sharedBytes(text), fileDigest: digestOfText(text), saved: true }
  },

  /**
   * Writes what Pen.dev showed into the file, and gives the file's digest. A file that holds the same in other white space stays, and its text
   * is given as well. Null: the file has changed since.
   */
  write(
    live: LivePen,
    file: Design | null,
    place: string,
  ): (Pick<LivePen, 'fileDigest'> & Partial<Pick<LivePen, 'text'>>) | null {
    const fileText = file && textOf(file)
    const shownText = textOf(live.text)
    if (fileText !== null && isSameFile(fileText, shownText)) {
      const fileDigest = digestOfText(fileText)
      return fileText === shownText ? { fileDigest } : { fileDigest, text: sharedBytes(fileText) }
    }

    const fileDigest = fileText === null ? null : digestOfText(fileText)
    if (fileDigest !== live.fileDigest) return null
    replaceFile(place, shownText)
    return { fileDigest: digestOfText(shownText) }
  },
}
