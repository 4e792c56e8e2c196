// For the tests of reports: what stands on a printed one.

import { inflateSync } from 'node:zlib'

/** As a reader copies it: the page names the shapes of its fonts, which say what letters they are. */
export function textsIn(pdf: Buffer): string[] {
  const streams = Array.from(
    pdf.toString('latin1').matchAll(/>>\nstream\n([\s\S]*?)\nendstream/g),
    ([, data = '']) => inflateSync(Buffer.from(data, 'latin1')).toString('latin1'),
  )
  const letters = streams.flatMap(stream => {
    const range = /beginbfrange\n<0000> <\w+> \[(.*)\]/.exec(stream)?.[1]
    return range
      ? [Array.from(range.matchAll(/\w+/g), ([code]) => String.fromCharCode(parseInt(code, 16)))]
      : []
  })
  return Array.from((streams[0] ?? '').matchAll(/\/F(\d) .* Tf\n\[(.*)\] TJ/g), ([, font, shapes = '']) =>
    Array.from(shapes.matchAll(/<(\w+)>/g), ([, hex = '']) => hex)
      .join('')
      .replace(/..../g, shape => letters[Number(font) - 1]?.[parseInt(shape, 16)] ?? '?'),
  )
}
