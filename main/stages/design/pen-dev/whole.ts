// What is done with whole designs. They have tens of megabytes, and to read, write or compare them takes seconds: so all of this
// also runs in a thread, and knows nothing but what it is given.

import { replaceFile } from '../../../../common/node/replace-file'
import {
  digestOfText,
  documentText,
  parsePen,
  type ShownDocument,
  sameDocument,
  sameFile,
  withMarker,
} from './document'
import type { LivePen } from './records'

/** As a file has it. */
export type Design = Uint8Array | string

/** What Pen.dev has in memory: each node as the JSON that it has answered with. As bytes, a thread gets it at once. */
export interface ShownNodes extends Omit<ShownDocument, 'children'> {
  nodes: readonly Uint8Array[]
}

const textOf = (design: Design): string =>
  typeof design === 'string'
    ? design
    : Buffer.from(design.buffer, design.byteOffset, design.byteLength).toString()

/** Both threads have them, without a copy: that of a large design would hold up everything else. */
function shared(text: string): Uint8Array {
  const bytes = Buffer.from(new SharedArrayBuffer(Buffer.byteLength(text)))
  bytes.write(text)
  return new Uint8Array(bytes.buffer)
}

function textShown({ nodes, ...rest }: ShownNodes, file: string | null): string {
  return documentText({ ...rest, children: nodes.map(node => JSON.parse(textOf(node))) }, file)
}

export const WORK = {
  /** How many nodes are at its top. Null: it is no document. */
  nodesIn: (design: Design): number | null => parsePen(textOf(design))?.children.length ?? null,

  /** Writes the design to its place, marked for the project; `isThere`: it is what the place has. False: it is no document. */
  mark(design: Design, projectId: string, place: string, isThere: boolean): boolean {
    const text = textOf(design)
    const marked = withMarker(text, projectId)
    if (marked !== null && !(isThere && marked === text)) replaceFile(place, marked)
    return marked !== null
  },

  read(shown: ShownNodes, file: Design | null): LivePen {
    const disk = file && textOf(file)
    const text = textShown(shown, disk)
    const saved = sameDocument(text, disk)
    return { text: shared(text), disk: disk === null ? null : digestOfText(disk), saved }
  },

  isShown(shown: ShownNodes, file: Design | null): boolean {
    const disk = file && textOf(file)
    return sameDocument(textShown(shown, disk), disk)
  },

  /** Null: the file has changed since, or holds the same. */
  restore(live: LivePen, file: Design, projectId: string, place: string): LivePen | null {
    const disk = textOf(file)
    const shown = textOf(live.text)
    if (digestOfText(disk) !== live.disk || sameDocument(disk, shown)) return null
    const text = withMarker(shown, projectId)
    if (text === null) return null
    replaceFile(place, text)
    return { text: shared(text), disk: digestOfText(text), saved: true }
  },

  /** Null: the file has changed since. `text`: what the file has, where that is written another way. */
  write(live: LivePen, file: Design | null, place: string): { text?: Uint8Array; disk: string } | null {
    const disk = file && textOf(file)
    const shown = textOf(live.text)
    if (disk !== null && sameFile(disk, shown)) {
      return { ...(disk !== shown && { text: shared(disk) }), disk: digestOfText(disk) }
    }
    if ((disk === null ? null : digestOfText(disk)) !== live.disk) return null
    replaceFile(place, shown)
    return { disk: digestOfText(shown) }
  },
}
