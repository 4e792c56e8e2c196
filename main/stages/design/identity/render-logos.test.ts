import { expect, test } from 'vitest'
import { DIRECTION, TOKENS } from './fixtures'
import { renderLogos } from './render-logos'

test('a mark follows its palette, in three versions', () => {
  const fills = (svg: string) => Array.from(svg.matchAll(/fill="([^"]+)"/g), ([, fill]) => fill)
  const edited = { ...TOKENS, colors: TOKENS.colors.with(0, { name: '', role: '', hex: '#008800' }) }
  const logos = renderLogos(DIRECTION, edited, 'A & B <"x">')
  expect([logos.color, logos.mono, logos.inverse].map(fills)).toEqual([
    ['#008800', '#FF0000'],
    // In one path, or the edge between the layers would show.
    ['#14172B'],
    ['#FFFFFF'],
  ])
  const name = 'A &amp; B &lt;&quot;x&quot;&gt;'
  expect(logos.color).toContain(`aria-label="${name}"><title>${name}</title><path fill="#008800"`)
  // A palette that has no dark color, and lacks the mark's.
  const light = { ...TOKENS, colors: [] }
  expect(fills(renderLogos(DIRECTION, light, 'Shop').color)).toEqual(['#111111', '#FF0000'])
})
