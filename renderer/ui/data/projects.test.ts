import { expect, test } from 'vitest'
import type { ProjectCard } from '../../../main/session/records'
import { asItStands } from './projects'

const card = (status: string, activity: object) =>
  ({
    state: 'running',
    stageStatuses: ['done', status],
    activity: { stageNumber: 2, ...activity },
  }) as unknown as ProjectCard

test.each<[string, ProjectCard, [string, string, string?]]>([
  ['works', card('running', {}), ['running', 'running']],
  [
    'asks',
    card('running', { waitsFor: 'Your answers' }),
    ['waiting_approval', 'needs_review', 'Your answers'],
  ],
  ['is being mended', card('needs_review', { device: 'one' }), ['running', 'running']],
  ['begins by itself', card('queued', { stageKind: 'testing' }), ['running', 'queued']],
  ['is a release', card('queued', { stageKind: 'deploy_production' }), ['waiting_approval', 'needs_review']],
])('a line of the list, whatever an earlier service has stored, when the stage %s', (_, line, expected) => {
  const { state, stageStatuses, activity } = asItStands(line)
  expect([state, stageStatuses[1], activity?.waitsFor]).toEqual([expected[0], expected[1], expected[2]])
})
