// Two people at one stage: what one of them sees of the other's work, and how they go on with it.

import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { call } from '../../session'
import type { WorkspaceMember } from '../../session/account-records'
import { must } from '../../session/for-tests'
import { testStages } from '../for-tests'
import { startApplication } from '../whole-applications'
import type { EditorDocument } from './premise/records'

/**
 * The step of an agent that brings the stage to brainstorm_review.
 */
const BRAINSTORM = { write: '.vask/specs/brainstorm.md', content: '# Tickets\n' }

test('a run that another computer works on is left alone, until somebody continues it here', async () => {
  const t = await testStages()
  t.planTurn(/vask:start/, [{ say: 'Who comes first?' }])
  // The turn hangs after its first words, so the run is still being worked on when the second
  // application looks at it.
  t.planTurn(/Small clubs/, [{ say: 'I think.' }, { hang: true }])
  const ben = await startApplication(t, { person: await t.colleague() })
  await ben.ask('premise.start', t.id)
  await ben.idle('premise')
  await ben.ask('premise.reply', t.id, 'Small clubs')
  // One turn for the start and one for the reply: from here on Ben's agent has the reply and
  // hangs.
  await expect.poll(() => t.turns().length).toBe(2)

  const ines = await startApplication(t)
  const seen = await ines.view('premise')
  expect(seen).toMatchObject({ working: null, error: null, elsewhere: { quietMs: expect.any(Number) } })
  await expect(ines.ask('premise.reply', t.id, 'Hello')).rejects.toThrow('Another computer is working')

  // Taking over starts no agent. It only frees the run, which then shows as interrupted, and the
  // retry below sets an agent to work.
  await ines.ask('pipeline:take-over', seen.run?.id)
  expect(await ines.view('premise')).toMatchObject({
    elsewhere: null,
    error: expect.stringMatching(/^Interrupted: /),
  })
  // The retry has to carry Ben's reply, which Ines never typed, or this pattern would not match.
  // The agent then waits for a file beside its folder, so that she still holds the run while Ben's
  // view is checked.
  t.planTurn(/Small clubs/, [
    BRAINSTORM,
    { run: 'until test -e ../known; do sleep 0.1; done' },
    { say: 'Read it.' },
  ])
  await ines.ask('premise.retry', t.id)
  // Ben's agent ends, and his computer tells why, while she has the run.
  const takenOver = { run: expect.any(String), by: expect.stringMatching(/^mbr_/), at: expect.any(String) }
  await expect.poll(async () => (await ben.view('premise')).takenOver).toEqual(takenOver)
  writeFileSync(join(t.home, 'Plovin/known'), '')
  // Still number 1: a run that is taken over goes on as the same run, while a retry after a
  // failure, as in the next test, opens number 2.
  expect(await ines.idle('premise')).toMatchObject({
    phase: 'brainstorm_review',
    error: null,
    run: { number: 1, status: 'running' },
  })
  const done = { phase: 'brainstorm_review', error: null, working: null, takenOver }
  expect(await ben.view('premise', true)).toMatchObject(done)
})

test('what failed on one computer is no trouble there anymore once it went well on another', async () => {
  const t = await testStages()
  t.planTurn(/vask:start/, [{ fail: 'It broke.' }])
  const ben = await startApplication(t, { person: await t.colleague() })
  await ben.ask('premise.start', t.id)
  expect(await ben.idle('premise')).toMatchObject({ error: expect.stringContaining('It broke.') })

  const ines = await startApplication(t)
  t.planTurn(/vask:start/, [BRAINSTORM, { say: 'Read it.' }])
  await ines.ask('premise.retry', t.id)
  const done = { phase: 'brainstorm_review', error: null, run: { number: 2, status: 'running' } }
  expect(await ines.idle('premise')).toMatchObject(done)
  expect(await ben.view('premise')).toMatchObject(done)
})

test.each([
  ['may only look from now on', 'PATCH', { role: 'reviewer' }, 'An admin has changed your role: '],
  ['is removed', 'DELETE', undefined, 'You are not a member of this workspace.'],
])('the agent of a member who %s stops, and others can go on', async (_, method, change, why) => {
  const t = await testStages()
  // A sign of life: the file comes back within about 0.1 seconds for as long as the agent's
  // command runs.
  t.planTurn(/vask:start/, [{ run: 'while touch ../alive; do sleep 0.1; done' }])
  const person = await t.colleague()
  const alive = join(person.checkout.path, '../alive')
  const ben = await startApplication(t, { person })
  await ben.ask('premise.start', t.id)
  // Without this wait, a missing file further down could also mean that the agent had never begun.
  await expect.poll(() => existsSync(alive)).toBe(true)
  const members = must(await call<WorkspaceMember[]>('GET', '/workspace/members'))
  const { id } = members.find(({ email }) => email === person.email)!
  must(await call(method, `/workspace/members/${id}`, change))
  await expect
    .poll(async () => {
      // The file outlives the agent, so only its return says anything. It is deleted, and one
      // second leaves time for about ten touches.
      rmSync(alive, { force: true })
      await sleep(1000)
      return existsSync(alive)
    })
    .toBe(false)
  // Asking for the view may itself be refused. A rejection is turned into text, so both cases can
  // be checked for the same reason.
  const said = () => ben.view('premise').then(({ error }) => error, String)
  await expect.poll(said).toContain(why)
  const ines = await startApplication(t)
  expect(await ines.view('premise')).toMatchObject({
    elsewhere: null,
    error: expect.stringMatching(/^Interrupted: /),
  })
})

test('what was edited and approved on another computer is on the base branch before the next stage begins', async () => {
  const t = await testStages()
  const list = JSON.stringify([{ name: 'Ticket sales', priority: 'must' }])
  // The copy shows which SPEC the agent found in its folder when it began.
  t.planTurn(/stage 02 — Features/, [
    { run: 'cat .vask/specs/SPEC.md > ../read' },
    { write: '.vask/specs/features.json', content: list },
    { say: 'One feature.' },
  ])
  // This draft is the text that Ines's computer knows. Finding anything else in the copy later
  // proves that Ben's edit arrived.
  t.planTurn(/vask:spec/, [{ write: '.vask/specs/SPEC.md', content: '# Draft\n' }, { say: 'Approve it.' }])
  t.planTurn(/vask:start/, [BRAINSTORM, { say: 'Read it.' }])
  const ines = await startApplication(t)
  await ines.ask('premise.start', t.id)
  await ines.idle('premise')
  await ines.ask('premise.approveBrainstorm', t.id)
  expect(await ines.idle('premise')).toMatchObject({ phase: 'spec_review', error: null })
  ines.end()

  // He has no clone.
  const ben = await startApplication(t, { person: await t.colleague() })
  // The order matters: the edit needs the etag of the document as it was opened, and the approval
  // needs the mark from a view that is fetched after the edit.
  const approveAs = async (text: string) => {
    const { etag } = await ben.ask<EditorDocument>('premise.openEditor', t.id, 'SPEC.md')
    await ben.ask('premise.edit', t.id, 'SPEC.md', text, etag)
    await ben.ask('premise.approve', t.id, (await ben.view('premise')).approves?.mark)
  }
  const approved = '# Tickets\n\nFor theatres.\n'
  await approveAs(approved)

  // She goes on without looking at what he has done.
  const again = await startApplication(t)
  // No view comes before this, so generating must itself bring in Ben's approval before the agent
  // starts.
  await again.ask('features.generate', t.id, { targetRelease: 'v1' }, null)
  expect(await again.idle('features')).toMatchObject({ phase: 'review', error: null })
  expect(readFileSync(join(t.checkout.path, '../read'), 'utf8')).toBe(approved)
  // The text comes back without its last line break, which is added again for the comparison.
  const onBase = () => `${t.remote.at('main', '.vask/specs/SPEC.md')}\n`
  expect(onBase()).toBe(approved)

  // He changes his mind after it was merged.
  await approveAs('# Tickets\n')
  // Ben has no clone to merge from, so his second approval reaches the base branch through her
  // application. The merge may end after the view has returned, hence the poll.
  await again.view('premise', true)
  await expect.poll(onBase).toBe('# Tickets\n')
})
