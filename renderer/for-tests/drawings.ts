/** Pictures of made-up screens, for the tests of what shows them. */

const INK = '#0b2a3a'
const SEA = '#10758a'
const ALARM = '#f7662f'
const PAPER = '#f2f5f4'

type Pen = CanvasRenderingContext2D
/**
 * A layout paints the whole canvas from its edges inwards. `turn` is the sole source of variety:
 * nothing is random, so the same turn gives the same shapes.
 */
type Layout = (pen: Pen, width: number, height: number, turn: number) => void

/**
 * Begins a path of its own; without that, `fill` would paint the earlier shapes again in the new
 * color. It leaves `fillStyle` changed, so whoever draws text afterwards must set the color first.
 */
const block = (pen: Pen, fill: string, x: number, y: number, width: number, height: number, radius = 10) => {
  pen.fillStyle = fill
  pen.beginPath()
  pen.roundRect(x, y, width, height, radius)
  pen.fill()
}

/**
 * The frame that the wide application screens share. It covers the full canvas, so it has to come
 * before a layout's own blocks.
 */
function page(pen: Pen, width: number, height: number, title: string) {
  block(pen, PAPER, 0, 0, width, height, 0)
  block(pen, '#ffffff', 0, 0, 62, height, 0)
  // Index 0 is falsy and gets the accent color, as the selected entry. The squares start at 24,
  // 70, 116, 162 and 208.
  for (let at = 0; at < 5; at++) block(pen, at ? '#d5dedd' : SEA, 20, 24 + at * 46, 22, 22, 6)
  pen.fillStyle = INK
  pen.font = '700 32px sans-serif'
  pen.fillText(title, 92, 58)
}

const chart: Layout = (pen, width, height, turn) => {
  page(pen, width, height, 'Tonight')
  block(pen, '#ffffff', 92, 96, width * 0.58, height - 130)
  pen.strokeStyle = SEA
  pen.lineWidth = 5
  pen.beginPath()
  // 101 points make the curve. At 960 by 600 it runs from x = 116 to about 625, inside the card
  // that ends near 649, and swings 120 around y = 360. `turn` shifts the phase. The first `lineTo`
  // of an empty path just sets the starting point.
  for (let x = 0; x <= 100; x++) {
    pen.lineTo(116 + (x / 100) * (width * 0.53), height * 0.6 + Math.sin(x / 11 + turn) * height * 0.2)
  }
  pen.stroke()
  block(pen, INK, width * 0.72, 96, width * 0.25, height * 0.34)
  block(pen, ALARM, width * 0.74, height * 0.36, width * 0.21, 40, 8)
  block(pen, '#ffffff', width * 0.72, height * 0.53, width * 0.25, height * 0.41)
}

const table: Layout = (pen, width, height, turn) => {
  page(pen, width, height, 'Alert log')
  block(pen, '#ffffff', 92, 96, width - 122, height - 130)
  // At a height of 600 this gives eight rows, from y = 130 to 494.
  for (let y = 130; y < height - 60; y += 52) {
    block(pen, '#9fb1b4', 122, y, 90, 12, 4)
    block(pen, INK, 250, y, 150 + ((y * (turn + 3)) % 170), 12, 4)
    // Rows lie 52 apart, and 52 leaves 1 when divided by 3, so one row in three gets the warm
    // color. At turn 0 the first is y = 234.
    block(pen, (y + turn) % 3 ? '#cfe6df' : '#fbd9c9', width - 170, y - 7, 100, 26, 13)
  }
}

const rota: Layout = (pen, width, height, turn) => {
  page(pen, width, height, 'Duty rota')
  const colors = [ALARM, SEA, INK, '#2f9468']
  for (let row = 0; row < 6; row++) {
    // Starts between 200 and 459: row 1 at turn 0 starts at 297. Even the furthest bar, 307 wide,
    // ends before the edge at 960.
    const from = 200 + ((row * 97 + turn * 61) % 260)
    block(pen, colors[(row + turn) % 4]!, from, 110 + row * 74, width * 0.32, 50, 8)
    block(pen, '#9fb1b4', 96, 128 + row * 74, 70, 12, 4)
  }
}

const split: Layout = (pen, width, height) => {
  block(pen, '#ffffff', 0, 0, width, height, 0)
  block(pen, INK, 0, 0, width * 0.46, height, 0)
  block(pen, ALARM, width * 0.2, height * 0.4, 60, 60, 30)
  for (const at of [0, 1]) block(pen, PAPER, width * 0.58, height * (0.4 + at * 0.13), width * 0.3, 48, 8)
  block(pen, SEA, width * 0.58, height * 0.68, width * 0.3, 48, 8)
}

const phone: Layout = (pen, width, height, turn) => {
  block(pen, turn % 2 ? PAPER : INK, 0, 0, width, height, 0)
  // Largest first, so that the smaller and denser rings lie on top: opacities 0.3, 0.45 and 0.9. A
  // radius of half the side makes each block a circle.
  for (const ring of [3, 2, 1]) {
    block(
      pen,
      `rgb(16 117 138 / ${0.9 / ring})`,
      width / 2 - ring * 70,
      height * 0.3 - ring * 70,
      ring * 140,
      ring * 140,
      ring * 70,
    )
  }
  block(pen, ALARM, width * 0.12, height * 0.74, width * 0.76, 70, 14)
}

const WIDE = [chart, table, rota, split]

/** As the driver sends them: 960 pixels wide, or as high for a phone. Each `turn` gives another picture. */
export function drawing(turn: number, isTall = false): string {
  const canvas = document.createElement('canvas')
  // The size is set before anything is drawn, since setting it clears a canvas and resets its pen.
  canvas.width = isTall ? 444 : 960
  canvas.height = isTall ? 960 : 600
  const draw = isTall ? phone : WIDE[turn % WIDE.length]!
  draw(canvas.getContext('2d')!, canvas.width, canvas.height, turn)
  return canvas.toDataURL()
}
