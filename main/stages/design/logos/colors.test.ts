/*
 * Checks how colors are read from single values, then how they are listed and replaced in whole
 * drawings, comparing the written SVG as text. The one-color and dark-background cases go through
 * `logoVariants`, with #101010 as the color asked for. The tests share only constant input and a
 * helper, so their order doesn't matter.
 */
import { expect, test } from 'vitest'
import { hexOfColor, recolorSvg, svgColors } from './colors'
import { logoVariants } from './variants'

// Parts above 255 are clamped, so 300 gives FF. Percentages are scaled by 2.55 and rounded: 10% is
// 25.5, which becomes 26, or 1A.
test.each([
  [' #abc ', '#AABBCC'],
  ['White', '#FFFFFF'],
  ['rgb(10, 20,30)', '#0A141E'],
  ['rgba(10 20 300 / 50%)', '#0A14FF'],
  ['#12345678', null],
  ['rgb(10%, 20%, 100%)', '#1A33FF'],
  ['navy', null],
  ['rgb(., ., .)', null],
])('%s is %s', (value, hex) => expect(hexOfColor(value)).toBe(hex))

/** Without what every drawing has. */
const shown = (svg: string) => svg.replace(' xmlns="http://www.w3.org/2000/svg"', '').trim()

const LOGO = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><style>.a{fill:#FFF;stroke:url(#g)}
.b{background-color:#123456;color:#0a0}</style>
<path fill="#14213d"/><path fill="#fff"/><path class="a"/><path style="stroke:rgba(10, 20, 30, 0.5);fill:white"/><text aria-label="fill:#654321">#987654</text></svg>`

test('the colors of a logo, the most used first, but white last', () => {
  // White has three uses and the others one each, yet paleness outranks the count. Ties stay in
  // the order of finding: attributes first, then styles.
  expect(svgColors(LOGO)).toEqual(['#14213D', '#00AA00', '#0A141E', '#FFFFFF'])
})

test('the colors of masks and clip paths are no colors of a logo, and stay', () => {
  const cut =
    '<mask id="m" fill="#fff"><path fill="#000" d="M0 0"/></mask><clipPath id="c"><path fill="#fff"/></clipPath>'
  const logo = `<svg fill="#14213D">${cut}<path mask="url(#m)"/></svg>`
  expect(svgColors(logo)).toEqual(['#14213D'])
  // A replaced #fff would come back as #FFFFFF, so finding `cut` letter for letter shows that
  // nothing in it was touched.
  expect(recolorSvg(logo, () => '#FFFFFF')).toContain(cut)
  // Made for dark backgrounds.
  const white =
    '<svg><clipPath id="c"><path d="M0 0"/></clipPath><path clip-path="url(#c)" fill="#fff"/></svg>'
  // If the unpainted path in the clipPath counted as a black shape, the logo wouldn't be white
  // alone, and its white would stay.
  expect(logoVariants(white, '#101010').mono).toContain('<path clip-path="url(#c)" fill="#101010"/>')
})

test('every paint changes, and nothing else does', () => {
  // The brackets mark what went through the callback. The label, the text, `background-color` and
  // `url(#g)` must come back without them.
  expect(recolorSvg(LOGO, hex => `[${hex}]`).trim()).toBe(
    LOGO.replace('viewBox="0 0 9 9"', 'viewBox="0 0 9 9" fill="[#000000]"')
      .replace('"#14213d"', '"[#14213D]"')
      .replace('"#fff"', '"[#FFFFFF]"')
      .replace('fill:#FFF', 'fill:[#FFFFFF]')
      .replace('#0a0', '[#00AA00]')
      .replace('rgba(10, 20, 30, 0.5)', '[#0A141E]')
      .replace('fill:white', 'fill:[#FFFFFF]'),
  )
})

test.each([
  // What can't be read counts as black, as what has no paint at all does.
  ['<svg><path fill="navy"/></svg>', '<svg fill="#101010"><path fill="#101010"/></svg>'],
  ['<svg><path fill="hsl(9,9%,9%)"/></svg>', '<svg fill="#101010"><path fill="#101010"/></svg>'],
  ['<svg fill="none"><path stroke="url(#g)"/></svg>', '<svg fill="none"><path stroke="url(#g)"/></svg>'],
  ['<svg fill="inherit"/>', '<svg fill="inherit"/>'],
  [
    '<svg><path fill="currentColor"/></svg>',
    '<svg fill="#101010" color="#101010"><path fill="currentColor"/></svg>',
  ],
  [
    '<svg fill="red"><path style="fill:#fefefe !important"/></svg>',
    '<svg fill="#101010"><path style="fill:#FFFFFF !important"/></svg>',
  ],
])('%s in one color', (svg, mono) => expect(shown(logoVariants(svg, '#101010').mono)).toBe(mono))

test('for dark backgrounds, what is light becomes dark', () => {
  expect(shown(logoVariants('<svg fill="#f8f8f8"><path fill="#00f"/></svg>', '#101010').inverse)).toBe(
    '<svg fill="#101010"><path fill="#FFFFFF"/></svg>',
  )
})

test.each([
  '<svg><path fill="#fff"/><path fill="#fafafa"/></svg>',
  '<svg fill="white"><path/></svg>',
  '<svg><g style="fill:#fff"><path/></g></svg>',
])('a logo that is white alone can be seen on either background: %s', svg => {
  const { mono, inverse } = logoVariants(svg, '#101010')
  expect(mono).not.toMatch(/#f/i)
  expect(mono).toContain('#101010')
  expect(inverse).toContain('#FFFFFF')
  expect(inverse).not.toContain('#101010')
})

test('a gradient is black where it has no color', () => {
  const svg = '<svg fill="url(#a)"><linearGradient id="a"><stop/></linearGradient><path/></svg>'
  expect(logoVariants(svg, '#101010').inverse).toContain('<stop stop-color="#FFFFFF"/>')
})

test('white on a black shape that has no paint stays white', () => {
  // The first path is black only by default, so `paintsOf` lists just #FFFFFF here. Judged by that
  // list alone, the logo would pass for white.
  const svg = '<svg><path d="M0 0h9v9z"/><path fill="#fff"/></svg>'
  expect(shown(logoVariants(svg, '#101010').mono)).toBe(
    '<svg fill="#101010"><path d="M0 0h9v9z"/><path fill="#FFFFFF"/></svg>',
  )
})

// The second paint has 20,000 openings and no closing bracket. `COLOR` stops at the next "(", so
// each attempt fails after a few characters instead of running through all 200,000.
test.each([
  ['blanks', `red${' '.repeat(4000)}x`],
  ['beginnings of colors', 'rgb(1 1 1 '.repeat(20_000)],
])('a paint of many %s holds nobody up', (_, paint) => {
  const svg = `<svg><path style="fill:${paint}"/></svg>`
  const started = performance.now()
  expect(logoVariants(svg, '#101010').mono).toContain('fill:#101010')
  expect(svgColors(svg).length).toBeLessThan(2)
  expect(performance.now() - started).toBeLessThan(10_000)
})
