/*
 * Drafting, saving, reading and posting of release notes run here against a stage from
 * `testStages`, with the agent's answers planned ahead through `planTurn`. A draft goes on as side
 * work of the record, so a test starts it, waits until `NOTES` has left `sideWork`, and then looks
 * at the view. An agent's turn is planned before the draft that uses it begins. The cases at the
 * end need no stage: they hand texts straight to `parseNotes`.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startSlack } from '../../../../test/doubles/slack'
import { registerConnectors } from '../../../connectors'
import { connectorFor } from '../../../integrations/connector'
import { call } from '../../../session'
import { must } from '../../../session/for-tests'
import { resolve } from '../../../session/workspace/access'
import { openRepository } from '../../common/deploying/commit'
import { isIdle } from '../../common/work'
import { testStages } from '../../for-tests'
import { entryFor, release } from '../for-tests'
import { NOTES } from '../memory'
import { readIndex } from '../record/index-file'
import { store } from '../store'
import { draftNotes, maybeDraft } from './draft'
import { notesPath, readNotes } from './file'
import { postReleaseNotes } from './post'
import { parseNotes } from './prompt'
import { saveNotes } from './save'

/**
 * Has to agree with `ROLE` in prompt.ts, which `notesProtocol` puts into the agent's instructions.
 * A change of the words there must be made here as well.
 */
const WRITER = /as the release-notes writer of stage 10 \(Deploy to production\)/
const answer = (...notes: string[]) =>
  `Here.\n\n\`\`\`json\n${JSON.stringify({ version: 'v1.0.0', notes })}\n\`\`\``

async function shop() {
  const t = await testStages({ upTo: 'deploy_production' })
  const record = must(await store.recordOf(t.id))
  // Without the wait, the view could still be the one from before the draft's end.
  const drafted = async () => {
    await expect.poll(() => record.sideWork.has(NOTES)).toBe(false)
    return must(store.reply(record))
  }
  const clone = () =>
    openRepository(record.project, { env: process.env, signal: new AbortController().signal })
  return { ...t, record, drafted, clone }
}

test('the first draft comes by itself, and no draft takes the place of what the user has written', async () => {
  const t = await shop()
  await maybeDraft(t.record)
  const missing = /^The project isn’t checked out on .*: write the notes by hand\.$/
  expect((await t.drafted()).notesError).toMatch(missing)
  await t.clone()
  // The failed attempt isn't repeated by itself: the checkout is there now, yet no side work
  // begins until `draftNotes` is called.
  await maybeDraft(t.record)
  expect(t.record.sideWork.size).toBe(0)

  t.seed.commit('pay.txt', 'Pay')
  // `notesIn` turns "* Sell   tickets" into "* Sell tickets", and `parseNotes` swaps the star for
  // a dash: "- Sell tickets".
  t.planTurn(WRITER, [{ say: answer('You can pay.', '* Sell   tickets') }])
  expect(must(await draftNotes(t.id)).draftingNotes).toBe(true)
  expect(await draftNotes(t.id)).toMatchObject({ error: { code: 'busy' } })
  expect(await t.drafted()).toMatchObject({
    notesError: null,
    releaseNotes: {
      version: 'v1.0.0',
      body: '- You can pay.\n- Sell tickets',
      drafted: 'Drafted by Claude from PRODUCT.md and the commits since the live release',
    },
  })
  expect(t.turns()[0]?.prompt).toMatch(
    /<previous>none \(first release\)<\/previous>[\s\S]*Sells tickets at the door/,
  )

  // The agent's turn stays open until the file `go` exists. So the user's save surely falls
  // between the draft's start and its end, whatever the speed of the computer.
  t.planTurn(WRITER, [
    { run: `while [ ! -f '${t.folder}/go' ]; do sleep 0.05; done` },
    { say: answer('Mine') },
  ])
  must(await draftNotes(t.id))
  // The number in the notes is still to go out.
  await expect.poll(() => t.turns()[1]?.prompt).toContain('<previous>none (first release)</previous>')
  const typed = { version: ' v2 ', body: ' Ours.\n' }
  must(await saveNotes(t.id, typed))
  // Lets the agent end. Its "Mine" now meets notes that have changed since the draft began, and
  // must not replace them.
  writeFileSync(join(t.folder, 'go'), '')
  expect(await t.drafted()).toMatchObject({
    notesError: 'Couldn’t save the release notes: The release notes were changed meanwhile.',
    releaseNotes: { version: 'v2', body: 'Ours.', drafted: 'Edited in Plovin' },
  })

  // The record is built anew after this, so "Edited in Plovin" can't come from memory: it has to
  // come from notes.json.
  store.driver.forget(t.id)
  const again = must(await store.recordOf(t.id))
  await maybeDraft(again)
  expect([again.notes?.body, again.sideWork.size]).toEqual(['Ours.', 0])
  expect(again.drafted).toBe('Edited in Plovin')
  // Of what a colleague's computer has drafted or saved, nothing is known here.
  must(await call('PUT', notesPath(t.id), { version: null, body: 'Theirs.' }))
  // The service has "Theirs." while notes.json still holds "Ours.", so `readNotes` sets `drafted`
  // to null.
  await readNotes(again)
  expect([again.notes?.body, again.drafted]).toEqual(['Theirs.', null])
  for (const [input, message] of [
    [{ version: null, body: ' ' }, 'Write at least one line of release notes.'],
    [{ version: null, body: 'x'.repeat(10_001) }, 'Keep the release notes under 10,000 characters.'],
    [{ version: 'x'.repeat(41), body: 'x' }, 'The version is too long.'],
  ] as const) {
    // 10,001 signs are refused here, while the Slack test saves exactly 10,000: the limit itself
    // is allowed.
    expect(await saveNotes(t.id, input)).toMatchObject({ error: { message } })
  }
  expect(await isIdle(again, 0)).toBe(true)
})

test('the next version gets notes of its own', async () => {
  const t = await shop()
  await t.clone()
  must(await saveNotes(t.id, { version: 'v1.0.0', body: 'Of the first' }))
  const version = { name: 'acme/shop:v2', version: 'v2', commit: null, deploymentId: 'dep_t' }
  // The document plans “Ticket sales” by now, which nobody has built.
  const features = ['Refunds']
  // Dated a second ahead, so that it is surely later than the notes saved just before.
  const later = release('v1', { createdAt: new Date(Date.now() + 1000).toISOString() })
  t.record.image = { ...version, features }
  t.record.notesTried = false
  await maybeDraft(t.record)
  // No release has followed the saved notes yet, so they still count for the coming version and
  // nothing is drafted.
  expect(t.record.sideWork.size).toBe(0)

  t.record.deployments = [later]
  t.record.notesTried = false
  t.planTurn(WRITER, [{ say: answer('Of the second') }])
  await maybeDraft(t.record)
  expect(await t.drafted()).toMatchObject({ notesError: null, releaseNotes: { body: '- Of the second' } })
  // The previous number comes from the notes, "v1.0.0", not from the image tag "v1".
  expect(t.turns()[0]?.prompt).toContain('<previous>v1.0.0</previous>')
  // `builtOnly` adds this part only if the document lists a feature that `features` lacks.
  expect(t.turns()[0]?.prompt).toContain('<built>\n- Refunds\n</built>')
})

test('a version that went out before its notes were there gets their number', async () => {
  const t = await shop()
  await t.clone()
  const image = { name: 'acme/shop:v2', version: 'v2', commit: null, deploymentId: 'dep_t' }
  const out = release('v2', { result: 'succeeded' })
  Object.assign(t.record, {
    image,
    deployments: [out],
    entries: { [out.id]: entryFor(out) },
    notesTried: false,
  })
  t.planTurn(WRITER, [{ say: answer('You can pay.') }])
  await maybeDraft(t.record)
  await t.drafted()
  // The release went out under the tag v2. Once the draft is there, its proposed number is entered
  // for that deployment in the index file.
  expect(readIndex(t.id)[out.id]?.called).toBe('v1.0.0')
})

test('who may not deploy has no agent at work on the notes', async () => {
  const t = await shop()
  await t.clone()
  // With the service away, the role can't be asked for, and the answer has to name the network
  // instead of a missing right.
  const away = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('fetch failed'))
  // Nobody is called a reviewer for that.
  expect(await draftNotes(t.id)).toMatchObject({ error: { code: 'network_error' } })
  away.mockRestore()
  const { email } = await t.colleague('eve@example.com', 'reviewer')
  await t.signIn(email)
  must(await resolve())
  const record = must(await store.recordOf(t.id, { reload: true }))
  // The automatic draft gives way silently, while the one asked for below is answered with
  // `forbidden`.
  await maybeDraft(record)
  expect(await draftNotes(t.id)).toMatchObject({ error: { code: 'forbidden' } })
  expect(record.sideWork.size).toBe(0)
  expect(t.turns()).toEqual([])
})

test('after a release its notes go to Slack, and a failure only says so', async () => {
  const t = await shop()
  await postReleaseNotes(t.record, 'v1')
  expect(t.record.error?.message).toBe('v1 is live, but there were no release notes to post to Slack.')
  must(await saveNotes(t.id, { version: 'v1', body: '- **Pay** by phone' }))
  // `showProblem` sets the error with `??=`, so an older one would stay and hide the next.
  Object.assign(t.record, { error: null })
  const slack = await startSlack()
  onTestFinished(() => slack.close())
  t.settings({ PLOVIN_SLACK_API_URL: slack.url })
  await postReleaseNotes(t.record, 'v1')
  expect(t.record.error?.message).toMatch(
    /^v1 is live, but the release notes couldn’t be posted to Slack: Slack isn’t set up/,
  )
  registerConnectors()
  const { signal } = new AbortController()
  must(await connectorFor('slack')!.configure!({ token: slack.token, channelId: 'C0RELEASES' }, signal))
  Object.assign(t.record, { error: null })
  await postReleaseNotes(t.record, 'v1')
  expect(t.record.error).toBeNull()
  expect(slack.messages.at(-1)).toMatchObject({ channel: 'releases', text: 'Shop v1 is live.' })
  // Markdown's "- **Pay**" has to arrive in Slack's own markup, as "• *Pay*".
  expect(JSON.stringify(slack.messages.at(-1)?.blocks)).toContain('• *Pay* by phone')
  // As long as they may be, and each sign is longer in Slack.
  must(await saveNotes(t.id, { version: 'v2', body: '<'.repeat(10_000) }))
  // Slack's markup writes "<" as "&lt;", so 10,000 signs can grow to 40,000.
  await postReleaseNotes(t.record, 'v2')
  expect(t.record.error).toBeNull()
})

// The first case has two blocks, and the one with empty notes is passed over. In the second, the
// number 1 and the blank note drop out, the line break becomes a space, and "release 2" is no
// version, so it gives null. Of 15 notes, `MOST_NOTES` keeps 12.
test.each([
  ['```json\n{"notes":["a"],"version":"2.0.0-rc.1"}\n```\n```json\n{"notes":[]}\n```', '2.0.0-rc.1', '- a'],
  ['```\n{"notes":["- a  \\n b", 1, " "],"version":"release 2"}\n```', null, '- a b'],
  [
    `\`\`\`json\n${JSON.stringify({ notes: Array(15).fill('x') })}\n\`\`\``,
    null,
    Array(12).fill('- x').join('\n'),
  ],
  ['Here they are: {"notes":["a"]}', null, '- a'],
  ['{"notes":[]}', undefined, undefined],
])('reads the notes in %j', (text, version, body) => {
  expect(parseNotes(text)).toEqual(body === undefined ? null : { version, body })
})
