/*
 * Runs the turn that proposes a visual identity against doubles of the agents' programs, and
 * checks who does the work, which files stay in the checkout and what is logged. Every test gets a
 * project of its own from testTurns and may then change which programs, accounts and connections
 * exist. Steps planned with planTurn are what the double plays back, so they have to be planned
 * before propose is called. propose chooses the engine from the state at that moment and runs the
 * turn in the checkout.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { IDENTITY } from '../../../../test/doubles/agents/sample-product.mjs'
import { startModel } from '../../../../test/doubles/model/start'
import type { TurnStep } from '../../../../test/doubles/programs'
import { call, getProject, startRun } from '../../../session'
import { must } from '../../../session/for-tests'
import type { RunLogChunk } from '../../../session/records'
import type { Drive } from '../../common/drive'
import type { Authored } from '../../common/record'
import type { StageStore } from '../../common/store-types'
import { inCheckout } from '../../common/turn'
import { type StagesInput, testStages } from '../../for-tests'
import { defaultBrief } from './brief'
import { preferredEngine, resolveEngine } from './engines'
import { proposeIdentity } from './turn'

const MARK = /brief for the visual identity/
/**
 * A turn that fails with this text ends with the code 'quota', the one code at which chatGpt looks
 * for another agent.
 */
const LIMIT = 'You’ve hit your usage limit. Try again at 3:05 PM.'
const writes = (document: unknown): TurnStep => ({
  write: '.vask/identity/identity.json',
  content: JSON.stringify(document),
})

/** Stage 03 right before its agent is asked, without the rest of its work. */
async function testTurns(input: StagesInput = {}) {
  const t = await testStages({ upTo: 'visual_identity', ...input })
  t.add('codex')
  const connect = (tool: string) =>
    call('PUT', `/integrations/${tool}`, { connectionType: 'cli', status: 'connected', config: {} })
  // ChatGPT is chosen without a note only while Codex is installed, signed in and connected here.
  // The second test takes these away one by one.
  must(await connect('chatgpt'))
  const project = must(await getProject(t.id))
  const stage = project.stages[2]!
  const run = must(await startRun(t.id, stage.number, { trigger: 'user' }))
  // The record holds the same stage object as the project, so the tools that ask assigns later are
  // seen through both.
  const record = { project, stage, runs: [run], checkout: null, step: null, live: [] } as unknown as Authored
  const logged: string[] = []
  const said: string[] = []
  const store = {
    log: (_: Authored, __: unknown, lines: RunLogChunk[]) => logged.push(...lines.map(({ text }) => text)),
  } as unknown as StageStore<'visual_identity', Authored>
  const stop = new AbortController()
  // The test's own environment is spread last and wins over the one of the process. The signal
  // belongs to stop, so aborting that ends the turn.
  const drive: Drive = {
    ...({ run, env: { ...process.env, ...t.env }, signal: stop.signal } as unknown as Drive),
    say: text => void said.push(text),
  }
  const file = (path: string) => join(t.checkout.path, '.vask/identity', path)
  return {
    ...t,
    record,
    drive,
    stop,
    logged,
    said,
    /** Whom its pipeline names for it. */
    ask: (...tools: string[]) => Object.assign(stage, { tools }),
    file,
    has: (path: string) => existsSync(file(path)),
    choose: (draws = true) => resolveEngine(record, drive.env, { draws }),
    // The engine is resolved anew in each call. What a test passes in wins over the defaults: {
    // scope: 'B' } asks for one direction instead of three.
    propose: async (more: Partial<Parameters<typeof proposeIdentity>[5]> = {}) => {
      const inputs = { brief: defaultBrief('Shop'), spec: null, product: null, ...more }
      return inCheckout(store, record, drive, async tree =>
        proposeIdentity(
          store,
          record,
          drive,
          tree,
          await resolveEngine(record, drive.env, { draws: true }),
          inputs,
        ),
      )
    },
    /** What an earlier run has left, as it is committed. */
    earlier() {
      // Each file holds its own path, so a later check sees whether the right content came back to
      // the right place.
      for (const path of ['identity.json', 'a/mark.png', 'b/mark.png']) {
        t.seed.commit(`.vask/identity/${path}`, `old ${path}`)
      }
      t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
    },
  }
}

test('ChatGPT proposes and draws, and what it leaves elsewhere is kept apart', async () => {
  const t = await testTurns()
  t.earlier()
  const drawn = { write: '.vask/identity/a/mark.png', base64: 'bmV3' }
  t.planTurn(MARK, [{ say: 'Three ideas.' }, writes(IDENTITY), drawn, { write: 'notes.md', content: 'x' }])
  const { proposal, choice } = await t.propose()
  expect(choice).toEqual({ engine: 'chatgpt', agent: null, note: null })
  expect(proposal.directions.map(({ name }) => name)).toEqual(['Open book', 'Ribbon', 'Seal'])
  expect(readFileSync(t.file('a/mark.png'), 'utf8')).toBe('new')
  // The old picture was cleared before the turn and ChatGPT drew only a's. The proposal counts all
  // the same, since missing marks can be drawn one by one.
  expect(t.has('b/mark.png')).toBe(false)
  expect(readFileSync(t.file('brief.md'), 'utf8')).toMatch(/^# Visual identity brief — Shop\n/)
  // The turn may write in the identity folder only, so this file is taken out of the checkout and
  // named in the last log line.
  expect(existsSync(join(t.checkout.path, 'notes.md'))).toBe(false)
  expect(t.said).toEqual(expect.arrayContaining(['ChatGPT is reading the brief…', 'ChatGPT is designing…']))
  expect(t.logged.map(line => line.slice(0, 60))).toEqual([
    expect.stringMatching(/^plovin:event .*"checkout"/),
    'plovin:assistant Three ideas.',
    expect.stringContaining('identity.json'),
    expect.stringContaining('mark.png'),
    expect.stringContaining('notes.md'),
    expect.stringContaining('"session"'),
    expect.stringContaining('"turn"'),
    expect.stringMatching(/^plovin:tool What changed beside/),
  ])
  expect(t.turns()[0]).toMatchObject({ double: 'codex', prompt: expect.stringMatching(/^You are running/) })
})

test('another agent stands in for ChatGPT, and says why', async () => {
  const t = await testTurns()
  expect(preferredEngine({ tools: ['claude_code'] })).toBe('claude_code')
  // The place in the list doesn't matter: ChatGPT is preferred wherever it is named.
  expect(preferredEngine({ tools: ['claude_code', 'chatgpt'] })).toBe('chatgpt')
  // The obstacles pile up and the note names the newest: a missing connection comes before a
  // missing program, and that before a missing account.
  t.set('codex', { account: null })
  const note = (why: string) => ({
    engine: 'claude_code',
    agent: { engine: 'claude_code', reason: null },
    note: `${why} — using Claude Code + Plovin Platform images.`,
  })
  expect(await t.choose()).toEqual(note('ChatGPT isn’t signed in'))
  t.remove('codex')
  expect(await t.choose()).toEqual(note('ChatGPT (Codex CLI) isn’t installed'))
  must(await call('DELETE', '/integrations/chatgpt'))
  expect(await t.choose()).toEqual(note('ChatGPT isn’t connected in Integrations'))

  // ChatGPT is still disconnected here, so Claude Code gets the turn. With scope B a document with
  // a single direction is complete.
  t.planTurn(MARK, [writes({ directions: [IDENTITY.directions[1]] })])
  const { proposal } = await t.propose({ scope: 'B' })
  expect(proposal.directions).toMatchObject([{ id: 'B' }])
  const [turn] = t.turns()
  expect(turn).toMatchObject({ double: 'claude', prompt: expect.stringMatching(/^The brief/) })
  // A coding agent gets the protocol as appendSystemPrompt, so the whole recorded turn is searched
  // and not just its prompt.
  expect(JSON.stringify(turn)).toContain('stage 03 — Visual identity')
})

test('ChatGPT draws when nobody else can, also where the pipeline names another agent', async () => {
  const t = await testTurns()
  t.ask('claude_code')
  expect(await t.choose()).toMatchObject({ engine: 'chatgpt', note: expect.stringContaining('can’t draw') })
  // Without a need for pictures, the agent that the pipeline names keeps the work.
  expect(await t.choose(false)).toMatchObject({ engine: 'claude_code', note: null })
  t.set('codex', { account: null })
  expect(await t.choose()).toMatchObject({ engine: 'claude_code', note: null })
})

test('a turn that fails leaves everything as it was', async () => {
  const t = await testTurns()
  t.earlier()
  const old = () =>
    ['identity.json', 'a/mark.png', 'b/mark.png'].map(path => readFileSync(t.file(path), 'utf8'))
  const OLD = ['old identity.json', 'old a/mark.png', 'old b/mark.png']
  // The first turn leaves a readable proposal but no mark at all, which findWork counts as
  // nothing. The second writes no file, and the third writes one that parse refuses.
  const failures: [TurnStep[], RegExp][] = [
    [[writes(IDENTITY), { fail: 'The model is gone.' }], /^The model is gone\.$/],
    [[{ say: 'Done.' }], /^ChatGPT finished without writing \.vask\/identity\/identity\.json\.$/],
    [
      [writes({ directions: [] })],
      /^\.vask\/identity\/identity\.json doesn’t hold three directions Plovin can/,
    ],
  ]
  for (const [steps, message] of failures) {
    t.planTurn(MARK, steps)
    await expect(t.propose()).rejects.toThrow(message)
    expect(old()).toEqual(OLD)
  }
  t.planTurn(MARK, [{ say: 'I begin.' }, { hang: true }])
  // The earlier rounds have said the same sentence. Unless the list is emptied, waitFor would
  // succeed at once and stop the turn before it begins.
  t.said.length = 0
  const begun = vi.waitFor(() => expect(t.said).toContain('ChatGPT is designing…'))
  // Not awaited, because the hanging turn ends only by this abort while propose is running below.
  void begun.then(() => t.stop.abort())
  await expect(t.propose()).rejects.toThrow('Stopped.')
  expect(old()).toEqual(OLD)
})

test('a limit in the middle of ChatGPT’s turn hands over to who can go on', async () => {
  const model = await startModel()
  const t = await testTurns({ models: { address: model.address, key: '' } })
  t.add('opencode')
  // A document without directions is no work worth keeping, so the picture beside it is cleared
  // before OpenCode starts.
  const half = [writes({ directions: [] }), { write: '.vask/identity/a/mark.png', content: 'half' }]
  t.planTurn(MARK, [...half, { fail: LIMIT }], 'codex')
  t.planTurn(MARK, [writes(IDENTITY)], 'opencode')
  const { choice } = await t.propose()
  expect(choice).toMatchObject({ engine: 'opencode', note: expect.stringMatching(/^ChatGPT hit its usage/) })
  // The picture belonged to another proposal.
  expect(t.has('a/mark.png')).toBe(false)
  // Only ChatGPT is told where to draw marks. The agent that takes over gets a prompt without
  // these paths.
  expect(t.turns().map(({ double, prompt }) => [double, /mark\.png/.test(String(prompt))])).toEqual([
    ['codex', true],
    ['opencode', false],
  ])
  // The limit is remembered, so the next choice passes ChatGPT over before asking it.
  expect(await t.choose()).toMatchObject({
    note: expect.stringMatching(/^ChatGPT hit its usage limit — using/),
  })
})

test('what ChatGPT has proposed and drawn before its limit isn’t paid for again', async () => {
  const model = await startModel()
  const t = await testTurns({ models: { address: model.address, key: '' } })
  t.earlier()
  t.add('opencode')
  const drawn = { write: '.vask/identity/a/mark.png', content: 'new' }
  t.planTurn(MARK, [writes(IDENTITY), drawn, { fail: LIMIT }], 'codex')
  // One mark of three is enough for findWork, so nobody takes over. The limit still ends the turn
  // with an error, and proposeIdentity returns the work because image models can draw the other
  // two.
  expect(await t.propose()).toMatchObject({ choice: { engine: 'chatgpt' } })
  expect(readFileSync(t.file('a/mark.png'), 'utf8')).toBe('new')
  expect(t.turns()).toHaveLength(1)
})

test('nobody goes on whose marks could never be drawn', async () => {
  const t = await testTurns()
  t.add('opencode')
  t.planTurn(MARK, [{ fail: LIMIT }], 'codex')
  // OpenCode is installed, but no image model is set up for the marks, so the limit itself reaches
  // the user.
  await expect(t.propose()).rejects.toThrow(LIMIT)
  expect(t.turns()).toHaveLength(1)
})

test('a link of the repository leads nothing out of it', async () => {
  const t = await testTurns()
  const outside = join(t.folder, 'outside')
  mkdirSync(outside)
  writeFileSync(join(outside, 'mark.png'), 'mine')
  mkdirSync(join(t.seed.path, '.vask/identity'), { recursive: true })
  // The link has the name of direction A's folder, so clearing or writing a/mark.png would
  // otherwise reach the file outside.
  symlinkSync(outside, join(t.seed.path, '.vask/identity/a'))
  t.seed.git('add', '--all')
  t.seed.git('commit', '--quiet', '-m', 'A link')
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  await expect(t.propose()).rejects.toThrow('isn’t a place for a file')
  expect(readFileSync(join(outside, 'mark.png'), 'utf8')).toBe('mine')
  // The refusal comes before any agent is asked.
  expect(t.turns()).toEqual([])
})
