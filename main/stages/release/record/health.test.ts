import { expect, test } from 'vitest'
import { troubleIn } from './on-host/health'

const NOW = '2026-01-01T12:00:00Z'

test.each([
  ['running||0|2026-01-01T11:59:00.123456789Z', null],
  ['running|healthy|0|2026-01-01T11:59:00Z', null],
  ['running|starting|0|2026-01-01T11:59:58Z', null],
  ['running|unhealthy|0|2026-01-01T08:00:00Z', 'its health check fails'],
  ['restarting||7|2026-01-01T11:59:00Z', 'it has restarted 7 times, and isn’t up now'],
  ['running||1|2026-01-01T11:59:00Z', 'it has restarted once, the last time a moment ago'],
  // With its host, a week ago.
  ['running||1|2025-12-24T12:00:00Z', null],
  ['', undefined],
])('%j', (state, trouble) => expect(troubleIn(state, NOW)).toBe(trouble))
