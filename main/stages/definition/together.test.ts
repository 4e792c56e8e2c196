// Two people, two stages, their agents and the user's own files, all in one project: nothing of anybody's is lost.

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { getProject } from '../../session'
import { must } from '../../session/for-tests'
import { testStages } from '../for-tests'
import { startApplication } from '../whole-applications'
import type { EditorDocument } from './premise/records'

const LIST = JSON.stringify([{ name: 'Ticket sales', priority: 'must' }])
const SPECS = '.vask/specs'

test('edits and approvals go on beside an agent, whose folder stays its own', async () => {
  const t = await testStages({ upTo: 'features' })
  const ben = await t.colleague()
  const [ana, benHere] = await Promise.all([startApplication(t), startApplication(t, { person: ben })])

  // Ana's agent works on the features for as long as the test wants.
  const go = join(t.folder, 'go')
  t.planTurn(/stage 02 — Features/, [
    { write: `${SPECS}/features.json`, content: LIST },
    { run: `until [ -e "${go}" ]; do sleep 0.2; done; git branch --show-current; cat ${SPECS}/SPEC.md` },
    { say: 'One feature.' },
  ])
  await ana.ask('features.generate', t.id, { targetRelease: 'v1' }, null)
  const written = () => t.checkout.read(`${SPECS}/features.json`)
  await vi.waitFor(() => expect(written()).toBe(LIST), { interval: 100 })
  const branch = t.checkout.git('branch', '--show-current')

  // Meanwhile she has a file of her own there, and edits and approves the SPEC.
  writeFileSync(join(t.checkout.path, 'notes.txt'), 'Mine\n')
  const editor = await ana.ask<EditorDocument>('premise.openEditor', t.id, 'SPEC.md')
  const edited = '# Tickets\n\n## Users\n\nSmall clubs and theatres.\n'
  await ana.ask('premise.edit', t.id, 'SPEC.md', edited, editor.etag)
  const spec = await ana.view('premise')
  expect(spec).toMatchObject({ phase: 'spec_review', error: null })
  await ana.ask('premise.approve', t.id, spec.approves?.mark)
  await vi.waitFor(() => expect(`${t.remote.at('main', `${SPECS}/SPEC.md`)}\n`).toBe(edited), {
    interval: 200,
  })

  // The agent's branch and files are as they were.
  expect((await ana.view('features')).working).not.toBeNull()
  expect(t.checkout.git('branch', '--show-current')).toBe(branch)
  expect(written()).toBe(LIST)

  // Ben sees who works there, and can't begin a second agent on it.
  expect(await benHere.view('features', true)).toMatchObject({ working: null, elsewhere: { number: 1 } })
  await expect(benHere.ask('features.generate', t.id, { targetRelease: 'v1' }, null)).rejects.toThrow(
    'driven_elsewhere',
  )

  // She commits something herself, too.
  t.checkout.git('add', 'notes.txt')
  t.checkout.git('-c', 'user.name=Ana', '-c', 'user.email=ana@example.com', 'commit', '--message', 'My notes')
  writeFileSync(go, '')
  const list = await ana.idle('features')
  expect(list).toMatchObject({ phase: 'review', error: null })
  expect(list.activity.join('\n')).not.toContain('theatres')
  expect(t.checkout.read('notes.txt')).toBe('Mine\n')

  // Ben approves what he sees, on his own computer.
  const shown = await benHere.view('features', true)
  expect(shown.approves?.ownWork).toEqual([
    'Somebody has committed “My notes” themselves: an approval merges that, too.',
  ])
  await benHere.ask('features.approve', t.id, shown.approves?.mark)
  // He has no clone: what he has approved is merged where there is one.
  await ana.view('features')
  await vi.waitFor(() => expect(t.remote.at('main', `${SPECS}/PRODUCT.md`)).toContain('Ticket sales'), {
    interval: 200,
  })
  expect(`${t.remote.at('main', `${SPECS}/SPEC.md`)}\n`).toBe(edited)
  expect(
    must(await getProject(t.id))
      .stages.slice(0, 2)
      .map(({ status }) => status),
  ).toEqual(['done', 'done'])
})
