// Pictures as they come: never exact. What is traced is drawn again and compared with what was meant.

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { create, type Font } from 'fontkit'
import sharp from 'sharp'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { ensureBuild } from '../../../../scripts/prepare.mjs'
import { rgbOf } from '../../../core/bridge/brand'
import { TOKENS } from '../identity/fixtures'
import { renderLogos } from '../identity/render-logos'
import { sanitizeSvg } from './clean'
import { drawingForOneColor } from './in-one-color'
import { type TracedMark, traceMark, vectorize } from './trace'
import { embedPicture, renderSvg } from './tracing/decode'
import { setTraceWorker } from './tracing/thread'
import { logoVariants } from './variants'

const NAVY = '#1B2A4A'
const TINT = '#9DB7E8'
/**
 * The triangle lies wholly within the disc: its farthest corners are about 142 from the center,
 * and the disc's radius is 190. So an outline of the disc alone needs a hole for it.
 */
const MARK = `<circle cx="256" cy="256" r="190" fill="${NAVY}"/><path d="M150 350L256 125L362 350Z" fill="${TINT}"/>`

/**
 * Gives a sharp pipeline that hasn't run yet, so that a test can still add a resize, a JPEG or a
 * ground before it asks for the bytes. The ground is a rectangle below the drawing; without it,
 * the picture would be clear there.
 */
const drawn = (inner: string, [width, height] = [512, 512], ground = '#fff') =>
  sharp(
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="${ground}"/>${inner}</svg>`,
    ),
  ).png()

/**
 * The font is found the way a module is, wherever the package was installed. An ES module has no
 * require of its own, so one is made from its URL.
 */
const fontOf = (file: string) =>
  create(readFileSync(createRequire(import.meta.url).resolve(`@expo-google-fonts/inter/${file}.ttf`))) as Font
const REGULAR = fontOf('400Regular/Inter_400Regular')
const BOLD = fontOf('700Bold/Inter_700Bold')

/** As outlines: a machine may have no fonts, or others. */
function text(fill: string, size: number, words = 'Tidewatch', font = REGULAR): string {
  const { glyphs, positions } = font.layout(words)
  // Counts in the font's own units, as the outlines do. The group's scale below turns both into
  // pixels, so nothing may be scaled here.
  let x = 0
  const letters = glyphs.map((glyph, at) => {
    const letter = `<path transform="translate(${x})" d="${glyph.path.toSVG()}"/>`
    x += positions[at]!.xAdvance
    return letter
  })
  const scale = size / font.unitsPerEm
  // In a font, y goes up, and in an SVG it goes down: hence the negative scale. It flips the
  // letters around their baseline, which the translation puts at y = size, so that they stand
  // within the picture and not above it.
  return `<g fill="${fill}" transform="translate(8 ${size}) scale(${scale} ${-scale})">${letters.join('')}</g>`
}

/**
 * Works on the bare bytes, three for a pixel. The alpha channel has to go first, or it would get
 * noise too and the three channels stated below wouldn't fit the data.
 */
async function noisy(picture: ReturnType<typeof drawn>, much: number): Promise<Buffer> {
  const { data, info } = await picture.removeAlpha().raw().toBuffer({ resolveWithObject: true })
  // A fixed start gives the same noise in each run, so a test that fails does so again. The
  // products stay below 2147483647 * 16807, about 3.6e13, which a number still holds exactly.
  let seed = 7
  for (let at = 0; at < data.length; at++) {
    seed = (seed * 16807) % 2147483647
    // The seed's share of the modulus, from 0 to 1, becomes a shift from -much to +much. Without
    // the limits a byte would wrap around: 250 shifted by 40 is 290, which would be stored as 34,
    // a dark speck in a light area.
    data[at] = Math.min(255, Math.max(0, data[at]! + ((seed / 2147483647) * 2 - 1) * much))
  }
  return sharp(data, { raw: { ...info, channels: 3 } })
    .png()
    .toBuffer()
}

/**
 * A traced mark is a list of outlines with their colors, in the units of its own width and height.
 * As a document it can be rendered and compared like any other picture.
 */
const svgOf = ({ width, height, layers }: TracedMark) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${layers.map(({ hex, d }) => `<path fill="${hex}" d="${d}"/>`).join('')}</svg>`

/**
 * For tests that expect a drawing. Both other answers of vectorize, null and 'differs', become an
 * error that names which one it was, and the caller needs no further check of the type.
 */
async function logoFrom(picture: Buffer) {
  const traced = await vectorize(picture)
  if (!traced || traced === 'differs') throw new Error(`Not traced: ${traced}`)
  return traced
}

/** The share of the pixels that are clearly different once both are cut to what they show. */
async function difference(one: Buffer, other: Buffer): Promise<number> {
  const [first, second] = await Promise.all(
    [one, other].map(async picture => {
      // On white, clear parts and white ones count as the same. The density matters for an SVG,
      // which is rendered larger than at the usual 72; the pixels of a PNG stay as they are.
      const shown = await sharp(picture, { density: 200 }).flatten({ background: '#fff' }).png().toBuffer()
      // A second pipeline, because sharp has an order of its own for its steps and would trim
      // before it flattens. Trimming takes the margins away, so it doesn't matter where in its
      // picture a logo lies.
      const cut = await sharp(shown).trim({ background: '#fff', threshold: 60 }).toBuffer()
      // Stretched to the same square, both have equally many bytes and can be compared one by one.
      // A difference in size is gone after this, and so is one in proportions, except for what
      // trimming and stretching do to the shapes.
      return sharp(cut).resize(300, 300, { fit: 'fill' }).raw().toBuffer()
    }),
  )
  // Goes through the bytes of the color channels, not through whole pixels. With three channels
  // there are 300 * 300 * 3 = 270,000 of them, so a limit of 0.01 lets 2,700 be off by more than
  // 90. Soft edges that are a little lighter or darker stay below that.
  const off = first!.filter((value, at) => Math.abs(value - second![at]!) > 90)
  return off.length / first!.length
}

// The cases hold functions, so a picture is drawn when its test runs and not while the table is
// built. They differ in how the picture was spoiled; the expected result is the same for them.
test.each([
  ['exact', () => drawn(MARK).toBuffer()],
  [
    'in other colors than asked for',
    () => drawn(MARK.replace(NAVY, '#2A3C5E').replace(TINT, '#A9C0E4'), [512, 512], '#FAFAF7').toBuffer(),
  ],
  ['noisy', () => noisy(drawn(MARK), 40)],
  ['a bad JPEG', () => drawn(MARK).jpeg({ quality: 40 }).toBuffer()],
  ['on black', () => drawn(MARK, [512, 512], '#000').toBuffer()],
])('a mark in a color and its tint keeps both: %s', async (_, picture) => {
  // The colors asked for are the ones that come back, even where the picture has others, such as
  // #2A3C5E for navy. The layers are expected in the order asked for.
  const mark = await traceMark(await picture(), [NAVY, TINT])
  // The mark has a size of its own, 256, although the pictures are 512 wide and high.
  expect(mark).toMatchObject({ size: 256, width: 256, height: 256 })
  expect(mark!.layers.map(({ hex }) => hex)).toEqual([NAVY, TINT])
  // A disc with a hole, and what is in the hole: no second outline where a color fades into the next.
  expect(mark!.layers.map(({ d }) => d.split('M').length - 1)).toEqual([2, 1])
  expect(await difference(Buffer.from(svgOf(mark!)), await drawn(MARK).toBuffer())).toBeLessThan(0.01)
})

/**
 * A quarter of a ring between the radii 96 and 196, turned by 90 degrees for each further color.
 * Four of them close the ring, and neighbors share an edge without a gap.
 */
const quarters = (fills: readonly string[]) =>
  fills
    .map(
      (fill, at) =>
        `<path transform="rotate(${at * 90} 256 256)" d="M256 60A196 196 0 0 1 452 256H352A96 96 0 0 0 256 160Z" fill="${fill}"/>`,
    )
    .join('')
/**
 * Its center is about 290 from that of the disc, more than both radii together (190 + 30), so it
 * touches nothing. It has the same color as the triangle, which does touch the disc.
 */
const BESIDE = '<circle cx="470" cy="60" r="30" fill="#9DB7E8"/>'
const DOT = '<circle cx="256" cy="290" r="30" fill="#E4572E"/>'
/**
 * A white cross along the edges where the quarters meet. In one color they would run together into
 * a plain ring, so a gap 8 wide is expected between them.
 */
const GAPS = '<path d="M256 0V512M0 256H512" stroke="#fff" stroke-width="8"/>'
const INK = '#14172B'
/**
 * Reaches fills that are written as hex colors. Others, such as url(#a) or none, stay as they are.
 */
const inInk = (inner: string) => inner.replace(/fill="#\w+"/g, `fill="${INK}"`)

/**
 * What is meant is drawn by hand in ink and white: parts that lie on each other take turns. In the
 * second case the disc is ink, the triangle on it white and the dot on that ink again. The
 * replacement finds the triangle by the start of its path, M150, and changes the first fill after
 * it.
 */
const touching: [name: string, logo: string, colors: string[], meant: string][] = [
  [
    'a triangle on a disc, and a dot beside it',
    MARK + BESIDE,
    [NAVY, TINT],
    inInk(MARK).replace(/("M150.*?fill=")[^"]*/, '$1#fff') + inInk(BESIDE),
  ],
  [
    'a dot on a triangle on a disc',
    MARK + DOT,
    [NAVY, TINT, '#E4572E'],
    inInk(MARK).replace(/("M150.*?fill=")[^"]*/, '$1#fff') + inInk(DOT),
  ],
  [
    'the quarters of a ring',
    quarters(['#F25022', '#7FBA00', '#00A4EF', '#FFB900']),
    ['#F25022', '#7FBA00', '#00A4EF', '#FFB900'],
    quarters([INK, INK, INK, INK]) + GAPS,
  ],
]

test.each(touching)('in one color, the drawing of a mark stays: %s', async (_, logo, colors, meant) => {
  const { size, layers } = (await traceMark(await drawn(logo).toBuffer(), colors))!
  // The layers call their color hex, but a mark for renderLogos has it as color.
  const mark = { size, layers: layers.map(({ hex, d }) => ({ color: hex, d })) }
  const { mono, inverse } = renderLogos({ mark }, TOKENS, 'Shop')
  expect(await difference(Buffer.from(mono), await drawn(meant).toBuffer())).toBeLessThan(0.015)
  // Both drawings have to be the same but for the ink. This also needs INK to be the very color
  // that the drawing gets from TOKENS; with another one the replacement would find nothing.
  expect(inverse).toBe(mono.replaceAll(INK, '#FFFFFF'))
})

// The cases above run again, this time as SVGs and not as pictures. The list of colors is ignored
// here and stays empty in the added cases: no one says which colors an uploaded drawing has.
test.each([
  ...touching,
  [
    'gradients, classes and a clip path',
    `<style>.a{fill:url(#g)}</style><linearGradient id="g"><stop stop-color="#1D4ED8"/><stop offset="1" stop-color="#7C3AED"/></linearGradient><clipPath id="c"><path d="M0 0H512V300H0Z"/></clipPath><g clip-path="url(#c)"><circle class="a" cx="256" cy="256" r="190"/><circle cx="256" cy="200" r="60" fill="#E4572E"/></g>`,
    [],
    `<path d="M0 0H512V300H0Z" fill="#fff"/><clipPath id="c"><path d="M0 0H512V300H0Z"/></clipPath><g clip-path="url(#c)"><circle cx="256" cy="256" r="190" fill="${INK}"/><circle cx="256" cy="200" r="60" fill="#fff"/></g>`,
  ],
  [
    'a mask with a hole, and one that shows a single color',
    `<mask id="a" fill="black"><rect width="512" height="512" fill="white"/><circle cx="256" cy="256" r="60"/></mask><mask id="b" fill="white"><path d="M0 400H512V470H0Z"/></mask><path mask="url(#a)" d="M60 60H452V360H60Z" fill="${NAVY}"/><circle cx="256" cy="400" r="90" mask="url(#b)" fill="${NAVY}"/>`,
    [],
    `<path d="M60 60H452V360H60Z" fill="${INK}"/><circle cx="256" cy="256" r="60" fill="#fff"/><clipPath id="b"><path d="M0 400H512V470H0Z"/></clipPath><circle cx="256" cy="400" r="90" clip-path="url(#b)" fill="${INK}"/>`,
  ],
  [
    'a mask that goes by what is drawn, in percent',
    `<mask id="a" style="mask-type:alpha"><path d="M0 0H512V300H0Z"/></mask><g mask="url(#a)">${MARK.replace('/>', ' opacity="90%"/>')}</g>`,
    [],
    `<clipPath id="a"><path d="M0 0H512V300H0Z"/></clipPath><g clip-path="url(#a)">${inInk(MARK).replace(/("M150.*?fill=")[^"]*/, '$1#fff')}</g>`,
  ],
  [
    'a symbol beside colors that touch',
    `<symbol id="a">${BESIDE}</symbol>${MARK}<use href="#a"/>`,
    [],
    inInk(MARK).replace(/("M150.*?fill=")[^"]*/, '$1#fff') + inInk(BESIDE),
  ],
  [
    'a line with a head',
    `<marker id="a" viewBox="0 0 9 9" refY="4.5" markerWidth="3" markerHeight="3"><path d="M0 0L9 4.5L0 9Z" fill="${NAVY}"/></marker>${MARK}<path d="M20 480H400" stroke="${NAVY}" stroke-width="20" marker-end="url(#a)"/>`,
    [],
    `${inInk(MARK).replace(/("M150.*?fill=")[^"]*/, '$1#fff')}<path d="M20 470H400V450L460 480L400 510V490H20Z" fill="${INK}"/>`,
  ],
  [
    'a white ground in percent, and lines without a width',
    `<path d="M0 0H512V512H0Z" fill="rgb(100%, 100%, 100%)"/><g stroke="#000" stroke-width="0">${MARK}<circle cx="256" cy="280" r="30" fill="#fff"/></g>`,
    [],
    `${inInk(MARK).replace(/("M150.*?fill=")[^"]*/, '$1#fff')}`,
  ],
  [
    'yellow, as light as it is, beside another color',
    `<path d="M20 60H240V400H20Z" fill="${NAVY}"/><circle cx="380" cy="200" r="90" fill="#FFEB3B"/>`,
    [],
    `<path d="M20 60H240V400H20Z" fill="${INK}"/><circle cx="380" cy="200" r="90" fill="${INK}"/>`,
  ],
  [
    'a ring with the same color within as around it',
    `<path d="M20 20H492V492H20Z" fill="${NAVY}"/><circle cx="256" cy="256" r="150" fill="none" stroke="#E4572E" stroke-width="30"/>`,
    [],
    `<path d="M20 20H492V492H20Z" fill="${INK}"/><circle cx="256" cy="256" r="150" fill="none" stroke="#fff" stroke-width="30"/>`,
  ],
  [
    'shine and shadow over all of it',
    `<linearGradient id="a"><stop stop-color="#fff" stop-opacity=".4"/><stop offset="1" stop-color="#fff" stop-opacity="0"/></linearGradient>${MARK}<circle cx="256" cy="256" r="190" fill="url(#a)"/><path d="M256 66A190 190 0 0 1 256 446Z" opacity=".2"/>`,
    [],
    inInk(MARK).replace(/("M150.*?fill=")[^"]*/, '$1#fff'),
  ],
  [
    'blurred spots on white',
    `<filter id="a"><feGaussianBlur stdDeviation="40"/></filter><clipPath id="b"><circle cx="256" cy="256" r="190"/></clipPath><circle cx="256" cy="256" r="190" fill="#fff"/><g clip-path="url(#b)"><circle cx="156" cy="256" r="160" fill="#FC413D" filter="url(#a)"/><circle cx="356" cy="256" r="160" fill="#3186FF" filter="url(#a)"/></g><path d="M150 350L256 125L362 350Z" fill="#fff"/>`,
    [],
    inInk(MARK).replace(/("M150.*?fill=")[^"]*/, '$1#fff'),
  ],
  [
    'a gradient from white to black, which needs no name',
    `<linearGradient id="a"><stop stop-color="#fff"/><stop offset="1"/></linearGradient><circle cx="256" cy="256" r="190" fill="url(#a)"/>`,
    [],
    `<circle cx="256" cy="256" r="190" fill="${INK}"/>`,
  ],
  [
    'white beside a color, for dark backgrounds',
    `${MARK.replace(TINT, '#fff')}${BESIDE.replace('#9DB7E8', '#fff')}`,
    [],
    inInk(MARK).replace(/("M150.*?fill=")[^"]*/, '$1#fff') + inInk(BESIDE),
  ],
  [
    'an edge that turns back on itself',
    `<path d="M253.09 14.89L245.66 14.04L246.48 13.23H245.9H245.74H246.48Z"/>${MARK}`,
    [],
    inInk(MARK).replace(/("M150.*?fill=")[^"]*/, '$1#fff'),
  ],
] satisfies typeof touching)(
  'an uploaded SVG keeps its drawing in one color: %s',
  async (_, logo, _colors, meant) => {
    // Goes through sanitizeSvg first, so that the drawing is looked at in its sanitized form. The
    // cases have no namespace on their root, and none is added here.
    const svg = sanitizeSvg(`<svg viewBox="0 0 512 512">${logo}</svg>`)!
    const { mono, inverse } = logoVariants((await drawingForOneColor(svg))!, INK)
    // Compared with a limit of 0.01, stricter than the 0.015 for marks that were traced from a
    // picture.
    expect(await difference(Buffer.from(mono), await drawn(meant).toBuffer())).toBeLessThan(0.01)
    expect(inverse).toBe(mono.replaceAll(INK, '#FFFFFF'))
  },
)

// Null is expected for one color, for parts that don't touch and for white on a color. A photo
// gives the word 'lost' instead, so a caller has to tell these two apart from a drawing.
test.each([
  ['one color', '<path d="M0 0H99V99Z" fill="#0F7287"/>', null],
  [
    'colors that are apart',
    '<path d="M0 0H99V99Z" fill="#0F7287"/><path d="M200 0H299V99Z" fill="#E4572E"/>',
    null,
  ],
  ['white on a color', '<path d="M0 0H99V99Z" fill="#0F7287"/><path d="M20 10H50V20Z" fill="#fff"/>', null],
  ['a picture', `<image width="512" height="512" href="data:image/png;base64,PHOTO"/>`, 'lost'],
])('%s', async (_, logo, expected) => {
  // Noise of 127 around the gray 136 reaches from 9 to beyond 255, nearly the whole range. It is
  // made in each case, but just the last one has the word PHOTO to put it in.
  const photo = await noisy(drawn('', [600, 600], '#888'), 127)
  const svg = sanitizeSvg(
    `<svg viewBox="0 0 512 512">${logo.replace('PHOTO', photo.toString('base64'))}</svg>`,
  )!
  expect(await drawingForOneColor(svg)).toBe(expected)
})

test('a drawing in huge numbers can be looked at', async () => {
  const picture = await renderSvg('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 30000 20000"/>')
  // The longer side is brought down to 1024, and the other follows: 1024 * 20000 / 30000 = 682.7,
  // rounded to 683.
  expect(await sharp(picture!).metadata()).toMatchObject({ width: 1024, height: 683 })
})

test('a ring is round and keeps its hole, in one path', async () => {
  const ring = '<circle cx="256" cy="256" r="150" fill="none" stroke="#0F7287" stroke-width="50"/>'
  const mark = await traceMark(await drawn(ring).toBuffer(), ['#0F7287'])
  expect(mark!.layers).toHaveLength(1)
  // Two closed outlines in a single path, the outer edge and the hole. As two paths, the hole
  // would be a filled disc.
  expect(mark!.layers[0]!.d).toMatch(/^M[\d. LQ]+ZM[\d. LQ]+Z$/)
  // The ring reaches from radius 125 to 175, as its line is 50 wide around 150. So it is 350
  // across, and with a margin of 16 percent that fills the mark's 256 units: about 0.63 units for
  // a pixel of the picture.
  const scale = 256 / (350 * 1.16)
  // Takes the points that lie on the outline: pairs of numbers with the next command right behind
  // them. The control point of a curve is followed by a space and is left out, since it lies
  // beside the circle.
  const corners = mark!.layers[0]!.d.matchAll(/([\d.]+) ([\d.]+)(?=[LQZ])/g)
  for (const [, x, y] of corners) {
    // Back in pixels of the picture, measured from the middle of the mark at 128. A point may be
    // at most 0.8 pixels away from the nearer one of the two edges.
    const radius = Math.hypot(Number(x) - 128, Number(y) - 128) / scale
    expect(Math.min(Math.abs(radius - 175), Math.abs(radius - 125))).toBeLessThan(0.8)
  }
  // A straight piece would be a flat spot on the circle.
  expect(mark!.layers[0]!.d).not.toContain('L')
})

test('a square has four corners', async () => {
  const mark = await traceMark(await drawn('<path d="M100 100H400V400H100Z"/>').toBuffer(), ['#000000'])
  const corners = mark!.layers[0]!.d.match(/[\d.]+ [\d.]+/g)!
  // With the margin of 16 percent, 300 pixels take 256 / 1.16 = 220.7 units, which leaves 17.7 on
  // either side and puts the far corners at 238.3. The set drops a corner that is named twice, as
  // where an outline closes.
  expect([...new Set(corners)].toSorted()).toEqual(['17.7 17.7', '17.7 238.3', '238.3 17.7', '238.3 238.3'])
})

// The reasons differ, from bytes that are no picture to a shape that fills nearly everything, but
// the answer is null and not an error. In the last case the picture is fine and there are no
// colors to look for.
test.each([
  ['no picture', () => Buffer.from('none'), ['#000000']],
  ['nothing on it', () => drawn('').toBuffer(), ['#000000']],
  ['all of it', () => drawn('<rect x="3" y="3" width="507" height="507"/>').toBuffer(), ['#000000']],
  ['hardly there', () => drawn('<circle r="9"/>', [15, 400]).toBuffer(), ['#000000']],
  ['no colors', () => drawn(MARK).toBuffer(), []],
])('no clear mark: %s', async (_, picture, colors) => {
  expect(await traceMark(await picture(), colors)).toBeNull()
})

// The last column is the share that may differ. Small letters get more of it, 0.04, since much of
// their area is soft edge.
test.each([
  ['small letters', () => drawn(text('#14213D', 40, 'Tidewatch', BOLD), [320, 60]), ['#14213D'], 0.04],
  [
    'two colors',
    () =>
      drawn(
        `<g transform="translate(100)">${text('#14213D', 60)}</g><circle cx="50" cy="45" r="40" fill="#E4572E"/>`,
        [500, 90],
      ),
    ['#14213D', '#E4572E'],
    0.04,
  ],
  [
    'very tall',
    () => drawn('<path d="M100 100H900V11900H100Z" fill="#E4572E"/>', [1000, 12000]),
    ['#E4572E'],
    0.01,
  ],
])('a picture of a logo becomes a drawing in its colors: %s', async (_, logo, colors, most) => {
  // Drawn before the clock starts, so that rendering the logo doesn't count as tracing.
  const picture = await logo().toBuffer()
  const before = process.cpuUsage()
  const { svg, colors: found } = await logoFrom(picture)
  // In microseconds: 20 seconds of computing. Unlike the time on the clock, this doesn't grow
  // while the process waits for others on a busy machine.
  expect(process.cpuUsage(before).user).toBeLessThan(20_000_000)
  expect(found.toSorted()).toEqual(colors)
  expect(await difference(Buffer.from(svg), picture)).toBeLessThan(most)
})

/**
 * Like drawn, but with no ground at all, so what isn't painted is clear.
 */
const clear = (inner: string) =>
  sharp(Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="400" height="400">${inner}</svg>`)).png()

/**
 * On a clear ground the white circle is a color of the logo. Once flattened on white it is the
 * same as what is around the icon, and one color remains.
 */
const ICON =
  '<rect width="400" height="400" rx="90" fill="#0F7287"/><circle cx="200" cy="200" r="100" fill="#fff"/>'
/**
 * Two rows of two: the remainder picks the column, and the first two go on top. The third one,
 * with at = 2, lies at 40, 200. The squares are as wide as their distance, so they touch.
 */
const FOUR = ['#F25022', '#7FBA00', '#00A4EF', '#FFB900']
  .map(
    (fill, at) =>
      `<rect x="${40 + 160 * (at % 2)}" y="${at < 2 ? 40 : 200}" width="160" height="160" fill="${fill}"/>`,
  )
  .join('')
const LINES = '<path d="M20 200H380M200 20V380M40 40L360 350" stroke="#14213D" stroke-width="3"/>'

// Colors are listed in sorted order, as the found ones are sorted before they are compared.
// Compression shifts colors a little, so the JPEG has to give one color, whichever it is.
test.each([
  ['an icon up to the edges', () => clear(ICON), ['#0F7287', '#FFFFFF']],
  ['the same on white', () => clear(ICON).flatten({ background: '#fff' }), ['#0F7287']],
  ['the same with sharp corners', () => clear(ICON.replace('rx="90"', '')), ['#0F7287', '#FFFFFF']],
  ['four colors that touch', () => clear(FOUR), ['#00A4EF', '#7FBA00', '#F25022', '#FFB900']],
  [
    'as a JPEG',
    () => clear(ICON).flatten({ background: '#fff' }).jpeg({ quality: 75 }),
    [expect.any(String)],
  ],
  ['thin lines', () => clear(LINES), ['#14213D']],
  [
    'a small part, and one in nearly the same color',
    () =>
      clear(
        '<circle cx="180" cy="220" r="150" fill="#1D4ED8"/><path d="M100 290L180 130L260 290Z" fill="#3B66E0"/><circle cx="370" cy="30" r="8" fill="#E4572E"/>',
      ),
    ['#1D4ED8', '#3B66E0', '#E4572E'],
  ],
])('nothing of a logo is lost: %s', async (_, logo, colors) => {
  const picture = await logo().toBuffer()
  const traced = await logoFrom(picture)
  expect(traced.colors.toSorted()).toEqual(colors)
  expect(await difference(Buffer.from(traced.svg), picture)).toBeLessThan(0.01)
})

test('a small JPEG whose edges became thin lines of another color is refused', async () => {
  const squares = '<path d="M15 15H75V75H15Z" fill="#D7263D"/><path d="M45 45H105V105H45Z" fill="#1B998B"/>'
  // The answer has to be 'differs', not null: there is something to trace, but the drawing isn't
  // close enough to the picture.
  expect(await vectorize(await drawn(squares, [120, 120]).jpeg({ quality: 50 }).toBuffer())).toBe('differs')
})

test.each([
  [
    'a gradient',
    '<linearGradient id="a"><stop stop-color="#1D4ED8"/><stop offset="1" stop-color="#3B6FF0"/></linearGradient><circle cx="200" cy="200" r="150" fill="url(#a)"/>',
  ],
  [
    'a shadow',
    '<filter id="a"><feDropShadow dy="9" stdDeviation="12" flood-opacity=".4"/></filter><rect x="80" y="80" width="240" height="240" fill="#E4572E" filter="url(#a)"/>',
  ],
  [
    'letters too small',
    `<g transform="translate(0 150)">${text('#14213D', 60)}</g><g transform="translate(0 227)">${text('#6B7280', 13, 'Storm warnings for all harbours')}</g>`,
  ],
])('a logo that would lose something is refused: %s', async (_, inner) => {
  // The drawings have flat colors, so a gradient or a soft shadow can't be kept. It is refused,
  // rather than returned without them.
  expect(await vectorize(await clear(inner).toBuffer())).toBe('differs')
})

/**
 * Each ring is 76 wide with its line, but the next one starts 70 further on. So they overlap by 6
 * and form one shape with three holes, each 36 wide.
 */
const RINGS = [300, 370, 440].map(
  x => `<circle cx="${x}" cy="400" r="28" fill="none" stroke="#584638" stroke-width="20"/>`,
)

// With 146 for 160, gaps of 14 open between the squares. At a width of 64 pixels for 512 they are
// 1.75 pixels wide, so hardly a pixel shows the pure ground. The numbers at the end are the
// picture's size and how many colors it has.
test.each([
  ['four squares with gaps', FOUR.replaceAll('160"', '146"'), 64, 4],
  ['small parts on a color', `<path d="M30 30H482V482H30Z" fill="#FADE34"/>${RINGS.join('')}`, 96, 2],
  [
    'a word beside its mark',
    `<circle cx="80" cy="250" r="60" fill="#E4572E"/><g transform="translate(150 205)">${text('#14213D', 64, 'Tidewatch', BOLD)}</g>`,
    200,
    2,
  ],
])('a small picture keeps its shapes: %s', async (_, inner, size, colors) => {
  const logo = await drawn(inner).toBuffer()
  const traced = await logoFrom(await sharp(logo).resize(size).toBuffer())
  expect(traced.colors).toHaveLength(colors)
  // Compared with the large original and not with the small picture that was traced: the outlines
  // have to find the shape that was meant.
  expect(await difference(Buffer.from(traced.svg), logo)).toBeLessThan(0.02)
})

/**
 * The circles' centers are 132 apart, so they cross 66 from either one and sqrt(140² - 66²) = 123
 * above and below the middle. That gives the tips of the third shape, at 133 and 379, which covers
 * the overlap in a color of its own.
 */
const COINS =
  '<circle cx="190" cy="256" r="140" fill="#EB001B"/><circle cx="322" cy="256" r="140" fill="#F79E1B"/><path d="M256 133A140 140 0 0 1 256 379A140 140 0 0 1 256 133Z" fill="#FF5F00"/>'

test.each([
  ['a triangle on a disc', 3, 'cubic', MARK],
  ['a triangle on a disc', 8, 'linear', MARK],
  ['two circles that overlap', 3, 'cubic', COINS],
  ['two circles that overlap', 4, 'linear', COINS],
  ['two circles that overlap', 8, 'cubic', COINS],
  ['two circles that overlap', 8, 'nearest', COINS],
] as const)(
  'a small picture that was enlarged gets no colors and outlines of its soft edges: %s, %i times, %s',
  async (_, times, kernel, inner) => {
    const logo = await drawn(inner).toBuffer()
    // Shrunk to 96 pixels first and then enlarged, so the edges are as soft or as square as that
    // makes them, while the picture's size promises more detail than it has.
    const small = await sharp(logo).resize(96).toBuffer()
    const size = 96 * times
    const { svg, colors } = await logoFrom(await sharp(small).resize(size, size, { kernel }).toBuffer())
    // Counts the different colors in the source, two for the mark and three for the circles. A
    // blend at an edge that was taken for a color would make it more.
    expect(colors).toHaveLength(new Set(inner.match(/#\w{6}/g)).size)
    // Three outlines in both drawings: disc, hole and triangle, or the three parts of the circles.
    // Steps or seams along an edge would add others.
    expect(svg.match(/M/g)).toHaveLength(3)
    expect(await difference(Buffer.from(svg), logo)).toBeLessThan(0.015)
  },
)

test('nor do the squares of one that became a JPEG after that', async () => {
  const small = await drawn(
    `<circle cx="30" cy="30" r="22" fill="#2E9E4F"/><g transform="translate(60 10)">${text('#1B2A4A', 30, 'Nordkap', BOLD)}</g>`,
    [220, 60],
  ).toBuffer()
  // Enlarged three times without smoothing, each pixel is a square of 3 by 3. The JPEG then blurs
  // these squares, so they can't be told by equal pixels any more.
  const picture = await sharp(small).resize(660, 180, { kernel: 'nearest' }).jpeg({ quality: 60 }).toBuffer()
  const { svg, colors } = await logoFrom(picture)
  expect(colors).toHaveLength(2)
  // Seven letters and a disc, with five holes.
  expect(svg.match(/M/g)).toHaveLength(12)
})

test('a gradient that was enlarged in squares has smooth edges in one color', async () => {
  const inner = `<linearGradient id="a"><stop stop-color="#F59E0B"/><stop offset="1" stop-color="#DB2777"/></linearGradient><circle cx="200" cy="200" r="170" fill="url(#a)"/>`
  const small = await sharp(await clear(inner).toBuffer())
    .resize(120)
    .toBuffer()
  const picture = await sharp(small).resize(360, 360, { kernel: 'nearest' }).toBuffer()
  // In its colors, the gradient is refused as before. The same picture can still be used in one
  // color, where just its shape counts.
  expect(await vectorize(picture)).toBe('differs')
  const oneColor = await drawingForOneColor((await embedPicture(picture))!)
  // One outline, that of the disc: neither the steps of the gradient nor the squares along the
  // edge may leave a shape of their own.
  expect(oneColor?.match(/M/g)).toHaveLength(1)
})

test('straight edges that lie in squares by chance hide no faint drawing', async () => {
  // The large square has its edges at 30 and 370, where those of an enlarged picture could be as
  // well. The corners of the faint triangle fit no such grid, so smoothing the picture as an
  // enlarged one would harm it.
  const faint =
    '<path d="M30 30H370V370H30Z" fill="#1D4ED8"/><path d="M97 191L113 161L133 193Z" fill="#3B66E0"/>'
  const { colors } = await logoFrom(await drawn(faint, [400, 400]).toBuffer())
  // Not sorted, so the order counts too.
  expect(colors).toEqual(['#1D4ED8', '#3B66E0'])
})

test('a logo of straight bars keeps their color, and what is faint beside them', async () => {
  // Bars 10 wide at every 20 pixels, with heights of 60, 70, 80 and 90 in turn. All of their edges
  // lie on multiples of 10, as if the picture had been enlarged ten times. They end at 110, far
  // above the faint triangle.
  const bars = Array.from({ length: 18 }, (_, at) => `M${20 * at + 10} 20h10v${60 + (at % 4) * 10}h-10Z`)
  const drawing = `<path d="${bars.join('')}" fill="${NAVY}"/>`
  const faint = `${drawing}<path d="M203 333L213 321L227 335Z" fill="#C8D2E0"/>`
  expect((await logoFrom(await drawn(drawing, [400, 400]).toBuffer())).colors).toEqual([NAVY])
  expect((await logoFrom(await drawn(faint, [400, 400]).toBuffer())).colors).toEqual([NAVY, '#C8D2E0'])
})

/**
 * Reaches down to 270, while the baseline of the letters below it is at 312: they don't touch, but
 * the disc has far more pixels.
 */
const DISC = '<circle cx="200" cy="150" r="120" fill="#2E9E4F"/>'

test.each([
  ['thin and navy', '#1B2A4A', REGULAR, 0.15],
  ['red, as bright as the disc', '#C8372D', BOLD, 0.1],
  ['orange', '#D98324', BOLD, 0.1],
])('small letters under a large disc keep their color and shape: %s', async (_, fill, font, most) => {
  const line = (ink: string) =>
    `<g transform="translate(120 300)">${text(ink, 12, 'Fresh tides every day', font)}</g>`
  const traced = await logoFrom(await drawn(DISC + line(fill), [400, 400]).toBuffer())
  expect(traced.colors).toHaveLength(2)
  // Measured as the distance from white, since thin letters blend with the white ground. Navy, 27
  // 42 74, is 228 213 181 in this count. The letters are expected as the second color, after the
  // disc.
  const [ink, found] = [fill, traced.colors[1]!].map(hex => rgbOf(hex).map(part => 255 - part))
  // How strongly the color came through. Letters seen at half strength have about 114 107 91, a
  // share of 0.5.
  const share = Math.max(...found!) / Math.max(...ink!)
  // Thin letters have no pixel to themselves: their color is seen a little lighter, but it is that color.
  found!.forEach((part, at) => {
    // With the share taken out, what remains is a change of hue, and that may be 12 at most in a
    // channel.
    expect(Math.abs(part - ink![at]! * share)).toBeLessThan(12)
  })
  // Leaves the letters alone, in black. The disc would otherwise make up most of the picture and
  // hide what is wrong with them. This needs the disc to be found in its exact color.
  const made = traced.svg.replace(/<path fill="#2E9E4F".*?\/>/, '').replaceAll(traced.colors[1]!, '#000000')
  // Drawn five times as large, so that the letters have sharp shapes to be compared with. The size
  // itself doesn't matter, as both pictures are cut and stretched.
  const meant = await drawn(`<g transform="scale(5)">${line('#000')}</g>`, [2000, 2000]).toBuffer()
  expect(await difference(Buffer.from(made), meant)).toBeLessThan(most)
})

test('thin letters are no gradient', async () => {
  const thin = text('#444444', 160, 'lumen studio', fontOf('100Thin/Inter_100Thin'))
  // Hardly a pixel of such thin lines has the full color, so there are many shades of gray. They
  // have to count as one color, whichever it is, and the logo must not be refused.
  expect(await vectorize(await drawn(thin, [1200, 300]).toBuffer())).toMatchObject({
    colors: [expect.any(String)],
  })
})

const word = (size = 150) => text('#111827', size, 'brindlewick.', BOLD)
const wide = () => drawn(word(), [1200, 200]).toBuffer()

// The size 63.75 is 150 * 0.425, so the crisp word is about as wide as the others but drawn at
// that size, not scaled down to it. The last case adds a border of one pixel in half clear white,
// which is no part of the logo.
test.each([
  ['scaled', async () => sharp(await wide()).resize(600)],
  // Soft edges right beside letters were taken for what is left of lost ones.
  ['crisp', async () => drawn(`<g transform="translate(5.75 .85)">${word(63.75)}</g>`, [512, 85])],
  [
    'with a half clear edge',
    async () =>
      sharp(await wide())
        .resize(512)
        .extend({ top: 1, bottom: 1, left: 1, right: 1, background: '#ffffff80' }),
  ],
])('a wide word keeps its letters: %s', async (_, picture) => {
  const { svg, colors } = await logoFrom(await (await picture()).png().toBuffer())
  expect(colors).toHaveLength(1)
  // Compared with the same large word in each case, whatever size was traced.
  expect(await difference(Buffer.from(svg), await wide())).toBeLessThan(0.014)
})

test('letters in a shade between two others have no specks of them in a JPEG', async () => {
  const logo = await drawn(
    `<path d="M40 40H240V240H40Z" fill="#9CA3AF"/><path d="M90 90H190V190H90Z" fill="#4B5563"/><g transform="translate(270 70)">${text('#6B7280', 110, 'Mossgate', BOLD)}</g>`,
    [900, 300],
  ).toBuffer()
  const { svg } = await logoFrom(await sharp(logo).resize(500).jpeg({ quality: 80 }).toBuffer())
  // The drawing itself needs about 15 outlines: three for the squares, eight letters and the holes
  // in four of them. Specks along the edges would soon go beyond 25.
  expect(svg.match(/M/g)!.length).toBeLessThan(25)
})

// At 64 pixels for 512, letters of size 30 are less than 4 pixels high. The ring is 6 pixels wide
// at 128, so its gradient shows in few pixels that aren't edge.
test.each([
  [
    'letters of which only dots are left',
    `<circle cx="256" cy="150" r="110" fill="#3CA65B"/><g transform="translate(0 300)">${text('#22314F', 30)}</g>`,
    64,
  ],
  [
    'a gradient in a thin ring',
    '<linearGradient id="a"><stop stop-color="#E0453C"/><stop offset="1" stop-color="#3C6FE0"/></linearGradient><circle cx="256" cy="256" r="190" fill="none" stroke="url(#a)" stroke-width="24"/>',
    128,
  ],
])('a small picture that would lose something is refused: %s', async (_, inner, size) => {
  expect(await vectorize(await drawn(inner).resize(size).toBuffer())).toBe('differs')
})

test('a ground in a color of its own belongs to the logo, unless another one will be behind it', async () => {
  const picture = await drawn('<circle cx="256" cy="256" r="100" fill="#fff"/>', [512, 512], NAVY).toBuffer()
  expect(await vectorize(picture)).toMatchObject({ colors: [NAVY, '#FFFFFF'] })
  // With the second argument set, the navy ground is left out, and the white disc is what remains.
  expect(await vectorize(picture, true)).toMatchObject({ colors: ['#FFFFFF'] })
})

test('a light logo on a clear ground is seen', async () => {
  // Clear, but black beneath. Whoever drops the alpha channel sees a white plate on black, and
  // whoever flattens on white sees nothing at all.
  const clear = { width: 400, height: 200, channels: 4 as const, background: '#0000' }
  const plate = Buffer.from(
    '<svg width="200" height="100"><rect width="200" height="100" fill="#fff"/></svg>',
  )
  const traced = await vectorize(
    await sharp({ create: clear })
      .composite([{ input: plate }])
      .png()
      .toBuffer(),
  )
  // The margin is 16 percent of the longer side, 32 pixels for a plate of 200 by 100. That makes
  // 232 by 132, and 256 / 232 * 132 = 145.7 gives the height of 146.
  expect(traced).toMatchObject({ colors: ['#FFFFFF'], svg: expect.stringContaining('viewBox="0 0 256 146"') })
})

test('noise is no logo', async () => {
  // Leaves open whether the answer is null or 'differs': neither of them is an object, but a
  // traced logo is.
  expect(await vectorize(await noisy(drawn('', [600, 600], '#888'), 127))).not.toBeInstanceOf(Object)
})

// The setting outlives the test that made it. Without this, the tests that follow would use a
// thread that crashes or never answers.
afterEach(() => setTraceWorker(null))

test('the built thread traces the same while this one goes on', async () => {
  const picture = await noisy(drawn(MARK, [1024, 1024]), 40)
  // Has to come before the worker is set, as it is the result to compare with.
  const here = await traceMark(picture, [NAVY, TINT])
  setTraceWorker(join(ensureBuild(), 'main'))
  const started = performance.now()
  let longest = 0
  let last = started
  // Ticks come late while this thread is busy, so the longest pause between two of them tells how
  // long it was blocked at a stretch.
  const watch = setInterval(() => {
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }, 5)
  expect(await traceMark(picture, [NAVY, TINT])).toEqual(here)
  clearInterval(watch)
  // If tracing took 800 ms in this very thread, one pause would be nearly as long. At most half of
  // the time leaves room for what remains here, such as handing the picture over.
  expect(longest).toBeLessThan((performance.now() - started) / 2)
})

/**
 * Puts a program in the place of the worker, under the file name that is looked for in the folder.
 * With null the folder stays empty. It has to be called within a running test, since the folder is
 * removed when that one finishes.
 */
function useThread(program: string | null) {
  const folder = mkdtempSync(join(tmpdir(), 'trace-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  if (program) writeFileSync(join(folder, 'trace-worker.js'), program)
  setTraceWorker(folder)
}

test('a thread that runs away ends when its work is stopped', async () => {
  // The loop gives the thread no chance to read a message, so asking it to stop isn't enough: it
  // has to be ended from outside.
  useThread('while (true);')
  const stop = new AbortController()
  setTimeout(() => stop.abort(new Error('Stopped by the user.')), 300)
  const stopped = traceMark(await drawn(MARK).toBuffer(), [NAVY], stop.signal)
  // The promise fails with the reason given to abort, so that a stop can be told from a mark that
  // wasn't found, which is null.
  await expect(stopped).rejects.toThrow('Stopped by the user.')
})

// An error, an early exit and a missing file reach the caller in different ways. Whichever of them
// is missed would leave a promise that never settles, and the test would run out of time.
test.each([
  ['crashes', 'throw new Error("out of luck")'],
  ['ends', 'process.exit(3)'],
  ['is not there', null],
])('a thread that %s is a mark without outlines, not a stage that waits', async (_, program) => {
  useThread(program)
  expect(await traceMark(await drawn(MARK).toBuffer(), [NAVY])).toBeNull()
})
