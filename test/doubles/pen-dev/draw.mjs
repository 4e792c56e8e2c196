// Draws a node as a picture: its boxes, texts and paths, each at its place.

const escaped = text => String(text).replace(/[&<>"]/g, character => `&#${character.charCodeAt(0)};`)

export async function draw(node, { variables = {} }, scale = 1) {
  const { default: sharp } = await import('sharp')
  const color = fill => {
    const value = typeof fill === 'object' ? fill?.color : fill
    const named = typeof value === 'string' && value.startsWith('$') && variables[value.slice(1)]
    return escaped((named ? named.value : value) ?? 'none')
  }
  const shape = ({ type, x = 0, y = 0, width = 0, height = 0, children = [], ...node }) => {
    const fill = `fill="${color(node.fill)}"`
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
    return `<svg ${place}>${box}${children.map(shape).join('')}</svg>`
  }
  const { width = 1, height = 1 } = node
  const size = [width, height].map(side => Math.max(1, Math.round(side * scale)))
  const inner = shape({ ...node, x: 0, y: 0 })
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${size[0]}" height="${size[1]}" viewBox="0 0 ${width} ${height}">${inner}</svg>`
  return sharp(Buffer.from(svg)).png().toBuffer()
}
