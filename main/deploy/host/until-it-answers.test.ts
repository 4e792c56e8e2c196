import { expect, test } from 'vitest'
import { isWell } from './until-it-answers'

test.each([
  ['without a health check', '', 0, 300, true],
  ['once it has passed', 'healthy', 1, 300, true],
  ['before Docker’s first look', 'starting', 0, 20_000, false],
  ['while it fails', 'starting', 2, 100_000, false],
  ['that Docker looks at every five minutes', 'starting', 0, 40_000, true],
] as const)('a container is well %s: %s, %i looks, %i ms', (_, health, looks, waited, well) =>
  expect(isWell(health, looks, waited)).toBe(well),
)
