/*
 * Checks, without Docker or a host, the two pure decisions behind waiting for a container: when
 * its health no longer holds up the wait, and which log line explains its end.
 */
import { expect, test } from 'vitest'
import { isWell, lastWords } from './until-it-answers'

// Only "starting" can fail, and the 35,000 ms limit counts only at zero looks: 40,000 ms passes,
// but two looks at 100,000 ms don't.
test.each([
  ['without a health check', '', 0, 300, true],
  ['once it has passed', 'healthy', 1, 300, true],
  ['before Docker’s first look', 'starting', 0, 20_000, false],
  ['while it fails', 'starting', 2, 100_000, false],
  ['that Docker looks at every five minutes', 'starting', 0, 40_000, true],
] as const)('a container is well %s: %s, %i looks, %i ms', (_, health, looks, waited, well) =>
  expect(isWell(health, looks, waited)).toBe(well),
)

// A complaining line wins over later ones such as "errno: 1"; without one, the last telling line
// does. "error: {" is dropped before that search, so the port line stays.
test.each([
  ['Starting\nError: No such table\n    at open (db.js:3:1) {\n  errno: 1\n}\n', 'Error: No such table'],
  ['{\n  "level": 60,\n  "msg": "No DATABASE_URL"\n}\n', '"msg": "No DATABASE_URL"'],
  ['Port 80 is taken\n{\n  error: {\n  }\n}\n', 'Port 80 is taken'],
  ['Killed\n}\n', 'Killed'],
])('of the log %j, the line is shown that tells why the container has ended', (log, said) =>
  expect(lastWords(log)).toBe(`Its log says: ${said}`),
)
