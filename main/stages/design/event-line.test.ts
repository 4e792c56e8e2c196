/*
 * Registers a secret with the same value as a brand's name, then checks where an event's line
 * keeps that text: the brand name, screen ids, link and SVG stay whole, while category and notes
 * are redacted.
 */
import { expect, test } from 'vitest'
import { remember } from '../../core/process'
import { eventLine } from './event-line'

test('a brand that is called like a secret keeps its name, and texts give none away', () => {
  remember('APP_NAME', 'Tidewatch')
  const event = {
    type: 'inputs',
    brief: { brandName: 'Tidewatch', category: 'Tidewatch' },
    kit: { logo: { svg: '<svg><title>Tidewatch</title></svg>' }, notes: 'Tidewatch' },
    scope: { screenIds: ['Tidewatch'], source: { link: 'https://figma.com/design/1/Tidewatch' } },
  }
  expect(JSON.parse(eventLine(event).text.replace('plovin:event ', ''))).toEqual({
    ...event,
    brief: { ...event.brief, category: '[redacted APP_NAME]' },
    kit: { ...event.kit, notes: '[redacted APP_NAME]' },
  })
})
