/*
 * Checks that railArtifacts lists a running stage as generating its named artifact, but gives no
 * row once that stage waits for a person.
 */
import { expect, test } from 'vitest'
import type { Stage } from '../../../../main/session/records'
import { railArtifacts } from './rail-artifacts'

test('nothing is being made while the stage waits for a person', () => {
  const stage = { number: 1, status: 'running', artifactName: 'PREMISE.md' } as Stage
  expect(railArtifacts([stage], [])).toMatchObject([{ files: 'PREMISE.md', status: 'Generating' }])
  expect(railArtifacts([{ ...stage, waitsFor: 'Your answers' }], [])).toEqual([])
})
