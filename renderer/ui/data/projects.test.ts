/*
 * Pairs every condition of the ninth stage with every one of the tenth, and expects the list's
 * card, after `withShownStatus`, to give the same state and focus-stage status as the full project
 * record.
 */
import { expect, test } from 'vitest'
import { shownStatus } from '../../../common/whose-turn'
import { projectRecord } from '../../../services/pipeline/rows'
import { projectAt, runOf } from '../../../services/pipeline/rules/for-tests'
import { cardOf } from '../../../services/pipeline/rules/progress'
import { withShownStatus } from './projects'

test('a line of the list says the same as the pipeline, also while two stages are under way', () => {
  // Eleven ways: one for '-', three each for q and r, two each for v and f; so 121 pairs.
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
      // Stage numbers begin at 1: stage 9 is at index 8.
      const focus = stages[cardOf(project, null).activity!.stageNumber! - 1]!
      const line = withShownStatus(
        cardOf(project, runOf(focus.number, { drive_device: focus.device ?? null })),
      )
      // `one` and `other` stand on both sides so that a failure shows which pair broke.
      expect([one, other, line.state, line.stageStatuses[focus.number - 1]]).toEqual([
        one,
        other,
        state,
        shownStatus(focus),
      ])
    }
  }
})
