import { expect, test } from 'vitest'
import { shownStatus } from '../../../common/whose-turn'
import type { ProjectCard } from '../../../main/session/records'
import { projectRecord } from '../../../services/pipeline/rows'
import { projectAt, runOf } from '../../../services/pipeline/rules/for-tests'
import { cardOf } from '../../../services/pipeline/rules/progress'
import { withShownStatus } from './projects'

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
  const { state, stageStatuses, activity } = withShownStatus(line)
  expect([state, stageStatuses[1], activity?.waitsFor]).toEqual([expected[0], expected[1], expected[2]])
})

test('a line of the list says the same as the pipeline, also while two stages are under way', () => {
  const ways = ['-', 'q', 'r', 'v', 'f'].flatMap(letter => [
    { letter },
    ...(letter === '-' ? [] : [{ letter, device: 'one' }]),
    ...('qr'.includes(letter) ? [{ letter, waitsFor: 'Your answers' }] : []),
  ])
  for (const one of ways) {
    for (const other of ways) {
      const project = projectAt(`dddddddd${one.letter}${other.letter}`)
      const [, , , , , , , , ninth, tenth] = project.stages
      Object.assign(ninth!, { waitsFor: one.waitsFor, device: one.device })
      Object.assign(tenth!, { waitsFor: other.waitsFor, device: other.device })
      const { stages, state } = projectRecord(project, null)
      const focus = stages[cardOf(project, null).activity!.stageNumber! - 1]!
      const line = withShownStatus(
        cardOf(project, runOf(focus.number, { drive_device: focus.device ?? null })),
      )
      expect([one, other, line.state, line.stageStatuses[focus.number - 1]]).toEqual([
        one,
        other,
        state,
        shownStatus(focus),
      ])
    }
  }
})
