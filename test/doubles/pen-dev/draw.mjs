// Draws a node of a document as a PNG, like the application's own pictures, but roughly: plain boxes with round
// corners, texts in a single line, and paths, each at its place. Layouts, borders, fonts and images are left out.

const escaped = text => String(text).replace(/[&<>"]/g, character => `&#${character.charCodeAt(0)};`)

/** Also draws all that is in the node. `document` has the variables that colors may name, as "$primary". */
export async function draw(node, document, scale = 1) {
  const { default: sharp } = await import('sharp')
  const { width = 1, height = 1 } = node
  const [pictureWidth, pictureHeight] = [width, height].map(side => Math.max(1, Math.round(side * scale)))
  const shape = shapeOf({ ...node, x: 0, y: 0 }, document.variables ?? {})
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${pictureWidth}" height="${pictureHeight}" viewBox="0 0 ${width} ${height}">${shape}</svg>`
  return sharp(Buffer.from(svg)).png().toBuffer()
}

function shapeOf({ type, x = 0, y = 0, width = 0, height = 0, children = [], ...node }, variables) {
  const fill = `fill="${colorOf(node.fill, variables)}"`
  if (type === 'text') {
    const { content = '', fontSize = 16 } = node
    return `<text x="${x}" y="${y + fontSize}" font-size="${fontSize}" ${fill}>${escaped(content)}</text>`
  }

  const place = `x="${x}" y="${y}" width="${width}" height="${height}"`
  if (type === 'path') {
    const viewBox = (node.viewBox ?? [0, 0, width, height]).join(' ')
    return `<svg ${place} viewBox="${viewBox}"><path d="${escaped(node.geometry)}" ${fill}/></svg>`
  }

  const box = `<rect width="${width}" height="${height}" rx="${node.cornerRadius ?? 0}" ${fill}/>`
  return `<svg ${place}>${box}${children.map(child => shapeOf(child, variables)).join('')}</svg>`
}

/** `fill` is a color, the name of a variable, or an object with one of these. */
function colorOf(fill, variables) {
  const color = typeof fill === 'object' ? fill?.color : fill
  const variable = typeof color === 'string' && color.startsWith('$') && variables[color.slice(1)]
  return escaped((variable ? variable.value : color) ?? 'none')
}
