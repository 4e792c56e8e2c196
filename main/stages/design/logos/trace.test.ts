// Pictures as they come: never exact. What is traced is drawn again and compared with what was meant.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { ensureBuild } from '../../../../scripts/prepare.mjs'
import { cutOut } from './cut-out'
import { setTraceWorker, type TracedMark, traceMark, vectorize } from './trace'
import { logoVariants } from './variants'

const NAVY = '#1B2A4A'
const TINT = '#9DB7E8'
const MARK = `<circle cx="256" cy="256" r="190" fill="${NAVY}"/><path d="M150 350L256 125L362 350Z" fill="${TINT}"/>`

const drawn = (inner: string, [width, height] = [512, 512], ground = '#fff') =>
  sharp(
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="${ground}"/>${inner}</svg>`,
    ),
  ).png()

const text = (fill: string, size: number) =>
  `<text x="8" y="${size}" font-family="sans-serif" font-size="${size}" fill="${fill}">Tidewatch</text>`

async function noisy(picture: ReturnType<typeof drawn>, much: number): Promise<Buffer> {
  const { data, info } = await picture.removeAlpha().raw().toBuffer({ resolveWithObject: true })
  let seed = 7
  for (let at = 0; at < data.length; at++) {
    seed = (seed * 16807) % 2147483647
    data[at] = Math.min(255, Math.max(0, data[at]! + ((seed / 2147483647) * 2 - 1) * much))
  }
  return sharp(data, { raw: { ...info, channels: 3 } })
    .png()
    .toBuffer()
}

const svgOf = ({ width, height, layers }: TracedMark) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${layers.map(({ hex, d }) => `<path fill="${hex}" d="${d}"/>`).join('')}</svg>`

async function logoFrom(picture: Buffer) {
  const traced = await vectorize(picture)
  if (!traced || traced === 'differs') throw new Error(`Not traced: ${traced}`)
  return traced
}

/** The share of the pixels that are clearly different once both are cut to what they show. */
async function difference(one: Buffer, other: Buffer): Promise<number> {
  const [first, second] = await Promise.all(
    [one, other].map(async picture => {
      const shown = await sharp(picture, { density: 200 }).flatten({ background: '#fff' }).png().toBuffer()
      const cut = await sharp(shown).trim({ background: '#fff', threshold: 60 }).toBuffer()
      return sharp(cut).resize(300, 300, { fit: 'fill' }).raw().toBuffer()
    }),
  )
  const off = first!.filter((value, at) => Math.abs(value - second![at]!) > 90)
  return off.length / first!.length
}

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
  const mark = await traceMark(await picture(), [NAVY, TINT])
  expect(mark).toMatchObject({ size: 256, width: 256, height: 256 })
  expect(mark!.layers.map(({ hex }) => hex)).toEqual([NAVY, TINT])
  // A disc with a hole, and what is in the hole: no second outline where a color fades into the next.
  expect(mark!.layers.map(({ d }) => d.split('M').length - 1)).toEqual([2, 1])
  expect(await difference(Buffer.from(svgOf(mark!)), await drawn(MARK).toBuffer())).toBeLessThan(0.01)
})

test('in one color, what lies on another color stays open, and what stands beside it stays', async () => {
  const beside = '<circle cx="470" cy="60" r="30" fill="#9DB7E8"/>'
  const mark = await traceMark(await drawn(MARK + beside).toBuffer(), [NAVY, TINT])
  const cut = cutOut(mark!.layers)
  expect(cut.map(({ d }) => d.split('M').length - 1)).toEqual([2, 1])
  expect(cut[0]).toEqual(mark!.layers[0])
  expect(mark!.layers[1]!.d.split('M').length - 1).toBe(2)
  const ink = svgOf({ ...mark!, layers: cut.map(layer => ({ ...layer, hex: NAVY })) })
  const meant = MARK.replace(TINT, '#fff') + beside.replace(TINT, NAVY)
  expect(await difference(Buffer.from(ink), await drawn(meant).toBuffer())).toBeLessThan(0.01)
})

test('an uploaded logo keeps its drawing in one color', async () => {
  const { svg } = await logoFrom(await drawn(MARK).toBuffer())
  const { mono, inverse } = logoVariants(svg, NAVY)
  const meant = MARK.replace(TINT, '#fff')
  expect(await difference(Buffer.from(mono), await drawn(meant).toBuffer())).toBeLessThan(0.01)
  expect(inverse.match(/<path/g)).toHaveLength(1)
})

test('a ring is round and keeps its hole, in one path', async () => {
  const ring = '<circle cx="256" cy="256" r="150" fill="none" stroke="#0F7287" stroke-width="50"/>'
  const mark = await traceMark(await drawn(ring).toBuffer(), ['#0F7287'])
  expect(mark!.layers).toHaveLength(1)
  expect(mark!.layers[0]!.d).toMatch(/^M[\d. LQ]+ZM[\d. LQ]+Z$/)
  const scale = 256 / (350 * 1.16)
  const corners = mark!.layers[0]!.d.matchAll(/([\d.]+) ([\d.]+)(?=[LQZ])/g)
  for (const [, x, y] of corners) {
    const radius = Math.hypot(Number(x) - 128, Number(y) - 128) / scale
    expect(Math.min(Math.abs(radius - 175), Math.abs(radius - 125))).toBeLessThan(0.8)
  }
  expect(mark!.layers[0]!.d).not.toContain('L')
})

test('a square has four corners', async () => {
  const mark = await traceMark(await drawn('<path d="M100 100H400V400H100Z"/>').toBuffer(), ['#000000'])
  const corners = mark!.layers[0]!.d.match(/[\d.]+ [\d.]+/g)!
  expect([...new Set(corners)].toSorted()).toEqual(['17.7 17.7', '17.7 238.3', '238.3 17.7', '238.3 238.3'])
})

test.each([
  ['no picture', () => Buffer.from('none'), ['#000000']],
  ['nothing on it', () => drawn('').toBuffer(), ['#000000']],
  ['all of it', () => drawn('<rect x="3" y="3" width="507" height="507"/>').toBuffer(), ['#000000']],
  ['hardly there', () => drawn('<circle r="9"/>', [15, 400]).toBuffer(), ['#000000']],
  ['no colors', () => drawn(MARK).toBuffer(), []],
])('no clear mark: %s', async (_, picture, colors) => {
  expect(await traceMark(await picture(), colors)).toBeNull()
})

test.each([
  ['small letters', () => drawn(text('#14213D', 30), [320, 60]), ['#14213D'], 0.04],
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
  const picture = await logo().toBuffer()
  const before = process.cpuUsage()
  const { svg, colors: found } = await logoFrom(picture)
  expect(process.cpuUsage(before).user).toBeLessThan(3_000_000)
  expect(found.toSorted()).toEqual(colors)
  expect(await difference(Buffer.from(svg), picture)).toBeLessThan(most)
})

const clear = (inner: string) =>
  sharp(Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="400" height="400">${inner}</svg>`)).png()

const ICON =
  '<rect width="400" height="400" rx="90" fill="#0F7287"/><circle cx="200" cy="200" r="100" fill="#fff"/>'
const FOUR = ['#F25022', '#7FBA00', '#00A4EF', '#FFB900']
  .map(
    (fill, at) =>
      `<rect x="${40 + 160 * (at % 2)}" y="${at < 2 ? 40 : 200}" width="160" height="160" fill="${fill}"/>`,
  )
  .join('')
const LINES = '<path d="M20 200H380M200 20V380M40 40L360 350" stroke="#14213D" stroke-width="3"/>'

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
    `<g transform="translate(0 150)">${text('#14213D', 60)}</g><text x="9" y="240" font-size="13" fill="#6B7280">Storm warnings for all harbours</text>`,
  ],
])('a logo that would lose something is refused: %s', async (_, inner) => {
  expect(await vectorize(await clear(inner).toBuffer())).toBe('differs')
})

test('a ground in a color of its own belongs to the logo, unless another one will be behind it', async () => {
  const picture = await drawn('<circle cx="256" cy="256" r="100" fill="#fff"/>', [512, 512], NAVY).toBuffer()
  expect(await vectorize(picture)).toMatchObject({ colors: [NAVY, '#FFFFFF'] })
  expect(await vectorize(picture, true)).toMatchObject({ colors: ['#FFFFFF'] })
})

test('a light logo on a clear ground is seen', async () => {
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
  expect(traced).toMatchObject({ colors: ['#FFFFFF'], svg: expect.stringContaining('viewBox="0 0 256 146"') })
})

test('noise is no logo', async () => {
  expect(await vectorize(await noisy(drawn('', [600, 600], '#888'), 127))).not.toBeInstanceOf(Object)
})

afterEach(() => setTraceWorker(null))

test('the built thread traces the same while this one goes on', async () => {
  const picture = await noisy(drawn(MARK, [1024, 1024]), 40)
  const here = await traceMark(picture, [NAVY, TINT])
  setTraceWorker(join(ensureBuild(), 'main'))
  const started = performance.now()
  let longest = 0
  let last = started
  const watch = setInterval(() => {
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }, 5)
  expect(await traceMark(picture, [NAVY, TINT])).toEqual(here)
  clearInterval(watch)
  expect(longest).toBeLessThan((performance.now() - started) / 2)
})

function useThread(program: string | null) {
  const folder = mkdtempSync(join(tmpdir(), 'trace-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  if (program) writeFileSync(join(folder, 'trace-worker.js'), program)
  setTraceWorker(folder)
}

test('a thread that runs away ends when its work is stopped', async () => {
  useThread('while (true);')
  const stop = new AbortController()
  setTimeout(() => stop.abort(new Error('Stopped by the user.')), 300)
  const stopped = traceMark(await drawn(MARK).toBuffer(), [NAVY], stop.signal)
  await expect(stopped).rejects.toThrow('Stopped by the user.')
})

test.each([
  ['crashes', 'throw new Error("out of luck")'],
  ['ends', 'process.exit(3)'],
  ['is not there', null],
])('a thread that %s is a mark without outlines, not a stage that waits', async (_, program) => {
  useThread(program)
  expect(await traceMark(await drawn(MARK).toBuffer(), [NAVY])).toBeNull()
})
