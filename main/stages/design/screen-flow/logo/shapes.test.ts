/*
 * Checks which logos `logoShapes` turns into filled paths and which it refuses as a whole. Small
 * drawings go through `read`, which flattens each shape to one string, so a table row shows path
 * data, fill and fill rule together. The logos that the identity stage renders are checked as
 * well, since they have to pass.
 */
import { expect, test } from 'vitest'
import { DIRECTION, TOKENS } from '../../identity/fixtures'
import { renderLogos } from '../../identity/render-logos'
import { logoShapes } from './shapes'

const svg = (inner: string, attributes = 'viewBox="0 0 100 100"') =>
  `<svg xmlns="http://www.w3.org/2000/svg" ${attributes}>${inner}</svg>`
/**
 * Undefined when `logoShapes` gives null, which is what the refusals further down expect.
 */
const read = (inner: string) =>
  logoShapes(svg(inner))?.shapes.map(({ d, fill, evenodd }) => `${d} ${fill}${evenodd ? ' evenodd' : ''}`)

// Basic shapes come out as path data: the circle at 50 with radius 40 starts at x = 10 and turns
// at x = 90. A missing fill is black, a style wins over the attribute, and 300 is cut to 255,
// hence "FF".
test.each([
  ['<path d=" M0 0\n H9Z "/>', ['M0 0 H9Z #000000']],
  ['<g fill="#f00"><path d="M0 0H9Z"/><path fill="none" d="M1 1Z"/></g>', ['M0 0H9Z #FF0000']],
  ['<path style="fill: rgb(300, 0 0)" fill="#000" d="M0 0H9Z"/>', ['M0 0H9Z #FF0000']],
  [
    '<g fill-rule="evenodd"><path d="M0 0Z"/><path fill-rule="nonzero" d="M1 1Z"/></g><path d="M2 2Z"/>',
    ['M0 0Z #000000 evenodd', 'M1 1Z #000000', 'M2 2Z #000000'],
  ],
  ['<rect x="5" y="5" width="20" height="10"/>', ['M5 5H25V15H5Z #000000']],
  [
    '<rect width="100" height="50" rx="10"/>',
    ['M10 0H90A10 10 0 0 1 100 10V40A10 10 0 0 1 90 50H10A10 10 0 0 1 0 40V10A10 10 0 0 1 10 0Z #000000'],
  ],
  ['<circle cx="50" cy="50" r="40"/>', ['M10 50A40 40 0 1 0 90 50A40 40 0 1 0 10 50Z #000000']],
  ['<polygon points="0,0 10,0 10,10"/>', ['M0 0L10 0 10 10Z #000000']],
  ['<!-- <path d="M3 3Z"/> --><defs><path d="M4 4Z"/></defs><path d="M0 0Z"/>', ['M0 0Z #000000']],
])('%s can be placed', (inner, shapes) => expect(read(inner)).toEqual(shapes))

// The name has characters that are special in XML, so the rendered SVG must still be readable with
// them.
test('what stage 03 has traced can be placed', () => {
  const { color, inverse } = renderLogos(DIRECTION, TOKENS, 'Tea & <more>')
  const fills = [color, inverse].map(logo => logoShapes(logo)?.shapes.map(({ fill }) => fill))
  expect(fills).toEqual([['#2F3BAE', '#FF0000'], ['#FFFFFF']])
})

// Many rows pair a good path with something unfit, to prove that the answer is null and not the
// good half. The stroke of 0.25 is refused because its color differs from the fill, and the last
// row because nothing would be visible.
test.each([
  '<style>.a { fill: #f00 }</style><path class="a" d="M0 0Z"/>',
  '<path fill="navy" d="M0 0Z"/>',
  '<path fill="" d="M0 0Z"/>',
  '<path fill="url(#g)" d="M0 0Z"/>',
  '<path d="M0 0Z"/><g opacity="0.5"><path d="M0 0Z"/></g>',
  '<path d="M0 0Z" style="fill-opacity: .2"/>',
  '<path d="M0 0Z" stroke="#000" stroke-width="0.25" fill="#FFF"/>',
  '<g stroke="#000"><path d="M0 0Z"/></g>',
  '<path d="M0 0Z" transform="scale(2)"/>',
  '<path d="M0 0Z"/><line x2="9"/>',
  '<path d="M0 0Z"/><rect x="1cm" width="9" height="9"/>',
  '<path d="M0 0Z"/><text>A</text>',
  '<path d="M0 0Z"/><svg x="9"><path d="M0 0Z"/></svg>',
  '<path d="M0 0Z">',
  '<path fill="none" d="M0 0Z"/>',
])('%s is left to the agent', inner => expect(read(inner)).toBeUndefined())

// Width and height count only where the view box doesn't have four numbers. So a box of zero width
// is refused although a usable size stands beside it, and "100%" is no number.
test.each([
  ['viewBox="0, 0 256 128"', [0, 0, 256, 128]],
  ['width="200" height="100"', [0, 0, 200, 100]],
  ['viewBox="0 0 0 9" width="1" height="1"', undefined],
  ['width="100%" height="9"', undefined],
])('%s', (attributes, viewBox) =>
  expect(logoShapes(svg('<path d="M0 0Z"/>', attributes))?.viewBox).toEqual(viewBox),
)
