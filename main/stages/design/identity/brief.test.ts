/*
 * Checks how a screen's unchecked input becomes a brief, with its fallbacks and limits, and which
 * lines the agent then gets for it.
 */
import { describe, expect, test } from 'vitest'
import { briefLines, cleanBrief } from './brief'

describe('the brief', () => {
  test('is cleaned as it is typed', () => {
    const typed = {
      brandName: ' ',
      category: ' Tickets\nand more ',
      audience: 7,
      tone: 'Warm; direct, warm',
      constraints: ['x'.repeat(200), ...Array.from({ length: 9 }, (_, at) => `Rule ${at}`)],
    }
    // 200 letters are cut to 160, and of ten constraints eight stay.
    expect(cleanBrief(typed, 'Shop')).toEqual({
      brandName: 'Shop',
      category: 'Tickets and more',
      audience: '',
      tone: ['Warm', 'direct'],
      constraints: ['x'.repeat(160), ...Array.from({ length: 7 }, (_, at) => `Rule ${at}`)],
    })
    expect(briefLines(cleanBrief(null, 'Shop'))).toEqual([
      '- Brand name: Shop',
      '- Category: (infer it from the SPEC)',
      '- Audience: (infer it from the SPEC)',
      '- Tone: (infer 3–4 words from the SPEC)',
      '- Constraints: none',
    ])
  })

  // The ticket takes three UTF-16 units, 82 with the letters. It has to go as a whole.
  test('a name is never cut in the middle of a sign', () =>
    expect(cleanBrief({ brandName: `${'x'.repeat(79)}🎟️` }, 'Shop').brandName).toBe('x'.repeat(79)))
})
