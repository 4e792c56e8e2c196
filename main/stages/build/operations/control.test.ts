/*
 * Runs the build through stage06 and checks what a user is shown, refused or asked. Turns of the
 * agent are scripted with planTurn before the call that sets them off, because the agent may begin
 * as soon as that call is answered. After it, a test either lets the helper's after wait until the
 * work has come to rest, or polls record and the view to catch the work half-way. Expected
 * refusals go through refusal, and what was pushed or left on disk is read from t.remote and
 * t.checkout.
 */
import { expect, test, vi } from 'vitest'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import type { Result } from '../../../core/result'
import { ensureCheckout } from '../../../git'
import { createPhases, listPhases } from '../../../session'
import { must } from '../../../session/for-tests'
import { isIdle } from '../../common/work'
import { testStages } from '../../for-tests'
import type { MessageMode, Stage06View } from '../phases/records'
import { store } from '../phases/store'
import { stage06 } from '.'

/** One phase, and a task for each of its features, which the scripted agent plans. */
async function toBuild(...features: string[]) {
  const t = await testStages({ upTo: 'implementation', github: true })
  const phase = { number: 1, name: 'Cart', features, weeks: 1, exitCriteria: [], risks: [] }
  must(await createPhases(t.id, { phases: [phase] }))
  const record = must(await store.recordOf(t.id))
  const view = async () => must(await stage06.state(t.id))
  return {
    ...t,
    record,
    view,
    /** What comes of it when nothing goes on any more. */
    async after(answer: Promise<Result<Stage06View>>) {
      must(await answer)
      // A call like start is answered while the agent still works, so its own view would be too
      // early. The statuses below are read from a fresh view once the record is idle.
      await vi.waitFor(async () => expect(await isIdle(record, PATIENCE_MS)).toBe(true))
      const { phase, phases, waiting, error, paused } = await view()
      // Statuses in task order, so two features with the first one built give "done pending".
      const tasks = phases[0]!.tasks.map(({ status }) => status).join(' ')
      return { phase, tasks, waiting: waiting?.reason ?? null, error, paused }
    },
    send: (mode: MessageMode, text: string, task = '1') => stage06.send(t.id, { phase: 1, task, mode, text }),
  }
}

/**
 * Gives null when the call went through, so a refusal that fails to come shows up as null against
 * the expected message.
 */
const refusal = async (answer: Promise<Result<unknown>>) => {
  const { ok, ...rest } = await answer
  return ok ? null : (rest as { error: { message: string } }).error.message
}

test('stops for a review after each task, pauses there, and goes on', async () => {
  const t = await toBuild('Basket', 'Coupons')
  const { id } = t
  expect(await refusal(stage06.pause(id))).toBe('Nothing is running.')
  must(await stage06.setOptions(id, { stopAfterTask: true }))
  expect(await t.after(stage06.start(id))).toEqual({
    phase: 'building',
    tasks: 'done pending',
    waiting: 'review',
    error: null,
    paused: true,
  })
  // Nothing runs here, so pause takes its second branch: it logs the end of the checkpoint, and
  // the review no longer counts as what holds the build up.
  expect(must(await stage06.pause(id)).waiting).toBe(null)
  // The option arrives as unknown, and a string instead of a boolean is answered without an error
  // too.
  must(await stage06.setOptions(id, { stopAfterTask: 'yes' }))
  expect(await t.after(stage06.start(id))).toMatchObject({ phase: 'review', tasks: 'done done' })
  expect(await refusal(stage06.start(id))).toBe('Phase 1 is waiting for your approval.')
  expect((await t.view()).approves?.what).toBe('Phase 1 · Cart')

  const lines = must(await stage06.taskLog(id, 1, '1'))
  expect(lines.map(({ text }) => text).join('\n')).toContain('VASK-1 done')
  expect(must(await stage06.taskLog(id, 1, null)).length).toBeGreaterThan(0)
  // An attempt at mending that never took place has an empty terminal, which is not a failure to
  // read one.
  expect(must(await stage06.taskLog(id, 1, 'fix-2'))).toEqual([])
})

test('what is paused while a task is built stands still after it; what is stopped begins again', async () => {
  const t = await toBuild('Basket', 'Coupons')
  const { id, record } = t
  // The hanging step keeps the turn open after the first file and message, so the checks below
  // meet a task that is really under way until stop ends it.
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'half.js', content: 'half\n' },
    { say: 'Half of it.' },
    { hang: true },
  ])
  let shown: Stage06View | undefined
  // As it crosses the bridge: what is written later isn't in it.
  stage06.onState(view => (shown = structuredClone(view)))
  must(await stage06.start(id))
  await vi.waitFor(() => expect(shown?.terminal.at(-1)?.text).toBe('Half of it.'))
  expect(shown?.working?.activity).toBe('VASK-1 · Write half.js')
  // Polled because the tracker may learn of the file later than the terminal shows the message.
  await vi.waitFor(() => expect([...(record.tracker?.files ?? [])]).toEqual(['half.js']))
  expect(await refusal(stage06.start(id))).toBe('The coding agent is already working on this stage.')
  expect(await refusal(stage06.skip(id, 1, '1'))).toContain('Stop it first.')
  expect(await t.after(stage06.stop(id))).toMatchObject({ tasks: 'in_progress pending', error: null })

  // The stopped task is the one that start takes up again, so it needs a second script. The wait
  // leaves two seconds in which pause can arrive before the task is finished.
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { wait: 2000 },
    { write: 'whole.js', content: 'whole\n' },
    { say: 'COMMIT: feat(cart): whole' },
  ])
  must(await stage06.start(id))
  // Pausing before the agent's turn is live would not test a pause in the middle of a task.
  await vi.waitFor(() => expect(record.live).toBeTruthy())
  expect(must(await stage06.pause(id)).pausing).toBe(true)
  await vi.waitFor(async () => expect(await isIdle(record, PATIENCE_MS)).toBe(true))
  // This test never sets stopAfterTask, so the review that is waited for comes from the pause
  // alone. The flag pausing has to fall once paused holds, or the screen would show both.
  expect(await t.view()).toMatchObject({ paused: true, pausing: false, waiting: { reason: 'review' } })

  t.planTurn(/^Implement VASK task VASK-2 /m, [{ hang: true }])
  must(await stage06.start(id))
  await vi.waitFor(() => expect(record.live).toBeTruthy())
  // The question is about the first task while the second one's turn hangs, so it is still waiting
  // when stop comes. Each view calls state, which takes up waiting messages, and so could set the
  // agent going again.
  must(await t.send('ask', 'Why whole?'))
  await t.after(stage06.stop(id))
  // Whoever looks at the stage again hasn't asked the agent to go on.
  expect((await t.view()).working).toBeNull()
})

test('a blocked task is answered, tried again or left out', async () => {
  const t = await toBuild('Basket', 'Coupons')
  const { id } = t
  // Matches the task's id anywhere in the prompt, since a turn that follows an answer need not
  // open with "Implement". The word boundary keeps VASK-10 from matching.
  const blocked = (why: string) =>
    t.planTurn(/VASK-1\b/, [{ write: 'half.js', content: 'half\n' }, { say: `BLOCKED: ${why}` }])
  t.planTurn(/^Implement VASK task VASK-1 /m, [{ say: 'QUESTION: Red or blue?' }])
  expect(await t.after(stage06.start(id))).toMatchObject({ waiting: 'question', error: null })
  // An open question is checked before the waiting approval in refuse, so the user is told to
  // answer and not to approve.
  expect(await refusal(stage06.start(id))).toBe(
    'Answer VASK-1’s question first: the agent goes on from there.',
  )
  blocked('No key.')
  expect(await t.after(t.send('answer', 'Blue'))).toMatchObject({
    tasks: 'blocked pending',
    error: 'VASK-1 is blocked: No key.',
  })
  blocked('Still no key.')
  // The attempt that was told so has come to nothing.
  const told = () => t.turns().map(({ prompt }) => String(prompt).includes('VASK-1: “Red or blue?” Blue'))
  expect(told()).not.toContain(true)
  expect(await t.after(stage06.retry(id))).toMatchObject({ error: 'VASK-1 is blocked: Still no key.' })
  // The answer was given to an attempt that ended blocked. A retry has to repeat question and
  // answer in its prompt, or the agent would have to ask again.
  expect(told()).toContain(true)

  // Skipping closes the first task and goes straight on to the second, which brings the phase to
  // its review without another click.
  expect(await t.after(stage06.skip(id, 1, '1'))).toMatchObject({ phase: 'review', tasks: 'canceled done' })
  const [skipped] = (await t.view()).phases[0]!.tasks
  // The reason joins why the task was blocked with where its half-written file went, so the user
  // can still get at half.js.
  expect(skipped?.reason).toBe(
    'Still no key. Its unfinished work is in git stash: “plovin: VASK-1 partial work (skipped)”.',
  )
  expect(t.checkout.git('stash', 'list')).toContain('plovin: VASK-1 partial work (skipped)')
  expect(t.remote.at(t.record.phases[0]!.branch!, skipped!.file!)).toContain('status: cancelada')
  // The service is read directly below, so what the stage still has to send there must have
  // arrived first.
  await store.delivered(t.record)
  expect(must(await listPhases(id))[0]?.tasks[0]?.status).toBe('canceled')
  expect(await refusal(stage06.skip(id, 1, '1'))).toBe('That task is already closed.')

  // Nobody has built the basket, so the phase doesn't have it any more once it is merged.
  const mark = store.approves(t.record)?.mark ?? ''
  await t.after(stage06.approvePhase(id, { phase: 1, continueNext: false }, mark))
  expect(must(await listPhases(id))).toMatchObject([{ status: 'merged', features: ['Coupons'] }])
})

test('a computer without an agent takes up nothing, and leaves the question open', async () => {
  const t = await toBuild('Basket')
  t.planTurn(/^Implement VASK task VASK-1 /m, [{ say: 'QUESTION: Red or blue?' }])
  await t.after(stage06.start(t.id))
  t.remove('claude')
  expect(await refusal(t.send('answer', 'Blue'))).toBe('Claude Code isn’t installed here yet.')
  // The question is still open, yet the message is about the agent: beginWork checks for one
  // before refuse looks at the record.
  expect(await refusal(stage06.start(t.id))).toBe('Claude Code isn’t installed here yet.')
  expect(await t.view()).toMatchObject({ waiting: { reason: 'question' }, error: null })
})

test('says why a message can’t be sent', async () => {
  const t = await toBuild('Basket')
  const refused = (input: object | undefined) => refusal(stage06.send(t.id, input as never))
  expect(await refused(undefined)).toBe('Write a message first.')
  // No task 7 exists, so a message that passes the checks of its text and mode ends at the refusal
  // about the task.
  const message = { phase: 1, task: 7, mode: 'ask', text: 'Why?' }
  expect(await refused({ ...message, text: 'x'.repeat(8001) })).toContain('under 8,000 characters')
  expect(await refused({ ...message, mode: 'shout' })).toContain('Pick what the message is')
  // With its two spaces this text has 8,002 characters, but it gets past the length check because
  // the spaces around it don't count. The 8,001 letters above are one too many.
  expect(await refused({ ...message, text: ` ${'x'.repeat(8000)} ` })).toBe('That task isn’t in the phase.')
  await t.after(stage06.start(t.id))
  expect(await refusal(t.send('answer', 'Blue'))).toBe('The agent isn’t waiting for an answer on VASK-1.')
  t.planTurn(/^You finished VASK-1 /m, [{ say: 'Because of the rain.' }])
  await t.after(t.send('ask', 'Why?'))
  expect((await t.view()).phases[0]!.tasks[0]!.thread).toMatchObject([
    { text: 'Why?', status: 'answered' },
    { text: 'Because of the rain.', kind: 'answer' },
  ])
})

test('what the user saves while the agent writes its own files stays theirs', async () => {
  const t = await toBuild('Basket')
  // The second step writes a file during the turn but not as the agent, as a user saving something
  // would.
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'basket.js', content: 'basket\n' },
    { othersRun: 'echo private > diary.txt' },
    { say: 'COMMIT: feat(book): basket' },
  ])
  expect(await t.after(stage06.start(t.id))).toMatchObject({ tasks: 'done', error: null })
  expect(t.remote.at(t.record.phases[0]!.branch!, 'basket.js')).toBe('basket')
  // Only the diary is left untracked: basket.js went into the commit, and the diary was neither
  // committed nor removed.
  expect(t.checkout.status()).toBe('?? diary.txt')
})

test('what the agent writes into a file that the user has changed waits for their yes, and is asked for', async () => {
  const t = await toBuild('Basket')
  // The checkout has to exist before the build starts, so that the user's change is already in
  // README.md when the agent writes to it.
  expect(await ensureCheckout(t.id, 'https://github.com/acme/shop', process.env)).toMatchObject({ ok: true })
  t.checkout.write('README.md', 'A shop\n\nMine\n')
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'basket.js', content: 'basket\n' },
    { write: 'README.md', content: 'A shop\n\nMine\n\nWith a basket\n' },
    { say: 'COMMIT: feat(book): basket' },
  ])
  expect(await t.after(stage06.start(t.id))).toMatchObject({ tasks: 'done', error: null })
  const phase = t.record.phases[0]!
  // The task counts as done without the file. README.md now mixes lines of both, so pushing it
  // would have published the user's line unasked.
  expect(t.remote.at(phase.branch!, 'README.md')).not.toContain('Mine')
  const lines = must(await stage06.taskLog(t.id, 1, '1'))
  expect(lines.map(({ text }) => text).join('\n')).toContain('README.md had changes of yours before')

  expect(must(await stage06.usersFiles(t.id))).toEqual([{ path: 'README.md', belongs: true, asks: true }])
  // This is the user's yes, after which the file reaches the phase's branch with the agent's line
  // in it.
  must(await stage06.takeFiles(t.id, ['README.md']))
  expect(t.remote.at(phase.branch!, 'README.md')).toContain('With a basket')
})
