/*
 * Drives the comment handlers the way a screen does, through `ask`, and reads back both the stored
 * comments and the events pushed to the windows. The first two tests share a project with one
 * document in stage 1, on which comments are made, settled, removed or tied to a run. The last one
 * calls cleanComment directly, as the limits on input need no project.
 */
import { expect, test, vi } from 'vitest'
import { createArtifact, startRun } from '../../session'
import { must } from '../../session/for-tests'
import { shop, testScreens } from '../for-tests'
import { registerPipelineHandlers } from '../handlers'
import { registerCommentsHandlers } from './comments'
import { cleanComment, type NewComment } from './input'

async function withSpec() {
  const screens = await testScreens(registerPipelineHandlers, registerCommentsHandlers)
  const { id } = await shop(screens.ask)
  const about = { stageNumber: 1, producedByRunId: null, fileName: 'SPEC.md', contentType: 'text/markdown' }
  const spec = must(await createArtifact(id, { ...about, content: '# Shop' }))
  return { ...screens, id, spec }
}

test('a comment is written, answered, settled and removed, and every window hears of it', async () => {
  const { ask, id, spec, pushed } = await withSpec()
  const first = must(
    await ask('comments:create', spec.id, { text: ' Why? ', anchor: { section: ' ', line: 0 }, version: 1 }),
  )
  expect(first).toMatchObject({
    text: 'Why?',
    anchor: { section: null, line: 0, quote: null },
    version: 1,
    author: 'Ines',
  })
  const answer = must(await ask('comments:create', spec.id, { text: 'Because.', parentId: first.id }))
  const objections = async (stage: number) => must(await ask('comments:open', id, stage))
  // The answer is absent because replies are never listed as open comments.
  expect(await objections(1)).toEqual([{ id: first.id, author: 'Ines', text: 'Why?', fileName: 'SPEC.md' }])
  expect(await objections(2)).toEqual([])
  expect(must(await ask('comments:resolve', first.id, true)).resolved).toBe(true)
  expect(await objections(1)).toEqual([])
  // Resolving only takes a comment off the open list. The full list still has it, ahead of its
  // later answer.
  expect(must(await ask('comments:list', spec.id)).map(({ id }) => id)).toEqual([first.id, answer.id])
  // The comment is removed although the artifact's id is malformed. Only the event is skipped, as
  // there is no artifact to name in it.
  expect(must(await ask('comments:remove', answer.id, '../x'))).toBeNull()
  expect(must(await ask('comments:list', spec.id))).toHaveLength(1)
  // Two comments written and one resolved make three events. The removal adds none.
  expect(pushed('comments:event')).toEqual([spec.id, spec.id, spec.id])
  expect(await ask('comments:list', '../x')).toMatchObject({ error: { message: 'Unknown artifact.' } })
})

test('a change request is tied to the run that takes it up', async () => {
  const { ask, id, spec, pushed } = await withSpec()
  // This run has number 1, and `afterRun: 1` below rules it out. Only a later run may be linked to
  // the comment.
  must(await startRun(id, 1, { trigger: 'user' }))
  const comment = must(await ask('comments:create', spec.id, { text: 'Make it blue.' }))
  const link = { projectId: id, stageNumber: 1, afterRun: 1 }
  expect(must(await ask('comments:mark-sent', comment.id, link))).toMatchObject({
    sentAsChangeRequest: true,
    runId: null,
  })
  expect(must(await ask('comments:open', id, 1))).toEqual([])
  const run = must(await startRun(id, 1, { trigger: 'user' }))
  // markSent answers before the run is known, and linkRun then looks for it about once a second in
  // the background, so the link can only be waited for.
  await vi.waitFor(
    async () => expect(must(await ask('comments:list', spec.id))).toMatchObject([{ runId: run.id }]),
    { interval: 200 },
  )
  // Creating, marking and linking push one event each. The last is pushed only after the service
  // has answered the change, so the list may show the run a little earlier.
  await vi.waitFor(() => expect(pushed('comments:event')).toHaveLength(3))
  expect(await ask('comments:mark-sent', comment.id, { ...link, stageNumber: 0 })).toMatchObject({
    error: { message: 'Unknown stage for the change request.' },
  })
})

// Blanks around the text are cut before it is measured, so 8000 characters between two spaces
// still fit. A long quote is shortened to 2000 characters, whereas a long text is refused.
test.each<[string, NewComment, object]>([
  ['8000 characters', { text: ` ${'x'.repeat(8000)} ` }, { ok: true }],
  ['8001', { text: 'x'.repeat(8001) }, { error: { message: 'Keep the comment under 8000 characters.' } }],
  ['only blanks', { text: ' \n ' }, { error: { message: 'Write the comment first.' } }],
  [
    'an answer to nobody',
    { text: 'x', parentId: 'a/b' },
    { error: { message: 'Unknown comment to reply to.' } },
  ],
  ['no place', { text: 'x', anchor: { section: ' ', line: 1.5 }, version: 0 }, { data: { text: 'x' } }],
  [
    'a long quote',
    { text: 'x', anchor: { quote: 'q'.repeat(3000) } },
    { data: { anchor: { section: null, line: null, quote: 'q'.repeat(2000) } } },
  ],
])('a comment with %s', (_, input, expected) => expect(cleanComment(input)).toMatchObject(expected))
