/*
 * Drives stage 03 from request to merged files through `stage03`, with planned answers in place of
 * agents, image models and file dialogs. A test queues those answers first, starts a generation,
 * lets `done` wait for its end, and then compares the view, the log, the number of paid calls and
 * what is on the remote's branches. The order matters: a turn or a dialog has to be planned before
 * the call that uses it. Several tests call `restart` and read the state again, so that they also
 * cover what is kept beyond the running process.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { STANDARD } from '../../../../services/pipeline/template-store'
import { picture } from '../../../../test/doubles/agents/picture.mjs'
import { IDENTITY } from '../../../../test/doubles/agents/sample-product.mjs'
import { remember } from '../../../core/process'
import { ok } from '../../../core/result'
import { producers } from '../../../pipeline/files/producers'
import {
  applyTemplateSwitch,
  call,
  createArtifactVersion,
  getArtifactContent,
  getRunLogs,
  listStageRuns,
  startRun,
} from '../../../session'
import { must } from '../../../session/for-tests'
import { type TestStages, testStages } from '../../for-tests'
import { approve, done, imageModel, restart } from './for-tests'
import { stage03 } from './operations'
import type { KitInput, Stage03View } from './records'
import { store } from './store'
import { view as viewOf } from './view'

/**
 * The text by which a planned turn recognizes the prompt that it answers. Tests that care what the
 * agent is told use a narrower pattern instead.
 */
const MARK = /stage 03 — Visual identity/
const FILES = ['logo.svg', 'logo-mono.svg', 'logo-inverse.svg', 'styleguide.md']
/**
 * Only the name is given. The first test expects the category and the tone to be filled in from
 * what the agent writes.
 */
const BRIEF = { brandName: 'Door', category: '', audience: '', tone: [], constraints: [] }

/**
 * The agent's answer as a file in the checkout. Without ids it holds all sample directions;
 * `writes('A')` keeps just that one.
 */
const writes = (...ids: string[]) => ({
  write: '.vask/identity/identity.json',
  content: JSON.stringify({
    ...IDENTITY,
    directions: IDENTITY.directions.filter(({ id }) => !ids.length || ids.includes(id)),
  }),
})

/**
 * `input` is spread last, so a test can replace the image models or the stage to start from, or
 * add a pipeline file.
 */
async function testIdentity(input: Parameters<typeof testStages>[0] = {}) {
  const images = await imageModel()
  const t = await testStages({ upTo: 'visual_identity', models: images.models, ...input })
  return { t, images }
}

const shown = ({ directions }: Stage03View) => directions.map(({ id }) => id).join('')
const onBase = (t: TestStages, file: string) => t.remote.at('main', `.vask/identity/${file}`)

/**
 * The merge may still be under way when `approve` has answered, so this polls. The logos end with
 * a line break, which is cut from the expected text because `t.remote.at` gives the content
 * without it.
 */
async function untilMerged(t: TestStages, { deliverables }: Stage03View) {
  await vi.waitFor(() => {
    for (const { fileName, content } of deliverables) expect(onBase(t, fileName)).toBe(content.trimEnd())
  })
}

test('three directions get their marks; one is picked, edited and approved', async () => {
  const { t, images } = await testIdentity()
  t.planTurn(MARK, [writes(), { say: 'Three doors.' }])
  expect(must(await stage03.generate(t.id, { brief: BRIEF }))).toMatchObject({
    phase: 'not_started',
    working: { activity: 'Starting…', regenerating: false, scope: 'all', task: 'directions' },
  })
  // The first request is still being worked on, so a second one is refused rather than queued or
  // mixed with it.
  expect(await stage03.generate(t.id, {})).toMatchObject({ error: { code: 'busy' } })
  const view = await done(t, stage03.state(t.id))
  expect(view).toMatchObject({
    phase: 'review',
    error: null,
    engine: 'claude_code',
    engineNote: expect.stringMatching(/^ChatGPT isn’t connected in Integrations — using Claude Code/),
    run: { status: 'needs_review', cost: { amount: 0.0123 } },
    brief: { brandName: 'Door', category: 'Hospitality', tone: ['warm', 'calm', 'honest'] },
    selected: null,
    approves: null,
    waits: 'Your choice of a logo direction',
    unsaved: false,
  })
  expect(shown(view)).toBe('ABC')
  expect(view.run?.outputs).toHaveLength(4)
  // One picture is asked for per direction, and none twice.
  expect(images.prompts()).toHaveLength(3)
  expect(view.log.map(({ text }) => text)).toEqual(
    expect.arrayContaining([
      'Three doors.',
      'A · Open book — mark by Plovin Platform (gpt-image-2), vectorized',
      'directions A · B · C ready',
    ]),
  )
  expect(await approve(t)).toMatchObject({ error: { message: 'Select a logo direction.' } })

  // Changed in the checkout behind the stage's back. The approval must not write over it silently:
  // further down, the text gets a commit of its own before the stage's file takes its place.
  writeFileSync(join(t.home, 'Plovin', 'shop', '.vask/identity/styleguide.md'), 'By hand\n')
  must(await stage03.decide(t.id, { kind: 'select', directionId: 'B' }))
  const { tokens } = view.directions[1]!
  // Replaces the color at place 0 and leaves the others, so the palette keeps its length and
  // order.
  const colors = tokens.colors.map((color, at) =>
    at ? color : { ...color, name: 'Tidewatch', hex: '#123456' },
  )
  // The remembered value is the same word as the new color's name. The edit still has to come back
  // with that name unchanged, which the comparison of the tokens below checks.
  remember('APP_NAME', 'Tidewatch')
  // A mark's layers name their colors by place in the palette. With the first of them cut off,
  // each place would mean another color and the last place none, so a palette of another length is
  // refused.
  expect(
    await stage03.decide(t.id, {
      kind: 'tokens',
      directionId: 'B',
      tokens: { ...tokens, colors: colors.slice(1) },
    }),
  ).toMatchObject({ error: { message: /^Keep the same number of colors/ } })
  const edited = must(
    await stage03.decide(t.id, { kind: 'tokens', directionId: 'B', tokens: { ...tokens, colors } }),
  )
  expect(edited).toMatchObject({
    selected: 'B',
    unsaved: true,
    waits: 'Your approval of the visual identity',
  })
  // The edit reaches the drawing without a new picture: a layer that says color 0 is now filled
  // with the hex at place 0.
  expect(edited.directions[1]?.svg.color).toContain('#123456')
  expect(edited.directions[1]?.tokens).toEqual({ ...tokens, colors })

  // Answers the folder dialog. The download makes its own folder in there, named after the brand
  // "Door".
  t.shell.answers.push(t.folder)
  const folder = join(t.folder, 'door-identity')
  must(await stage03.download(t.id, t.shell.windows.create()))
  // Lists the files that are missing, so that a failure names them.
  expect(FILES.filter(file => !existsSync(join(folder, file)))).toEqual([])
  // What is there may have been changed by hand.
  writeFileSync(join(folder, 'logo.svg'), 'mine')
  t.shell.answers.push(t.folder)
  expect(must(await stage03.download(t.id, t.shell.windows.create()))).toMatch(/door-identity 2$/)
  expect(readFileSync(join(folder, 'logo.svg'), 'utf8')).toBe('mine')

  const approved = must(await approve(t))
  expect(approved).toMatchObject({ phase: 'approved', unsaved: false })
  await untilMerged(t, approved)
  expect(onBase(t, 'logo.svg')).toContain('#123456')
  expect(t.remote.subjects('main')).toEqual(
    expect.arrayContaining([
      'docs(stage-03): generate three logo directions (Claude Code)',
      // What somebody has written there isn't lost.
      'docs(stage-03): .vask/identity/styleguide.md as it was in the checkout',
      'docs(stage-03): select direction B, edit direction B tokens',
    ]),
  )
  // After the restart the view has to come out the same from what was kept, including the
  // selection and the edited tokens.
  restart(t)
  expect(must(await stage03.state(t.id))).toEqual(approved)

  // As an earlier version of the application has drawn it: no change of the user's.
  const older = { ...approved.artifacts['logo-mono.svg']!, checksum: 'older' }
  // Builds a view of a copy of the record in which one saved file has another checksum. The record
  // in the store stays as it is.
  const seen = await store.use(t.id, async record =>
    ok(viewOf({ ...record, artifacts: { ...record.artifacts, 'logo-mono.svg': older } })),
  )
  expect(must(seen)).toMatchObject({ phase: 'approved', unsaved: false })
})

test('whatever ends a generation, one click goes on, and nothing is paid twice', async () => {
  const { t, images } = await testIdentity()
  t.planTurn(MARK, [{ hang: true }])
  must(await stage03.generate(t.id, { brief: BRIEF, feedback: 'Doors' }))
  // Canceling before the agent has been started would test another case, and the count of turns
  // below would be off.
  await vi.waitFor(() => expect(t.turns()).toHaveLength(1))
  stage03.cancel(t.id)
  expect(await done(t, stage03.state(t.id))).toMatchObject({ error: 'Stopped.', run: { status: 'canceled' } })

  // The pattern proves that the retry passes on the feedback of the stopped request. This turn
  // writes its directions before it hangs, so there is something to go on from after the next
  // stop.
  t.planTurn(/Feedback from the user for this run:\nDoors/, [
    writes(),
    { say: 'Three doors.' },
    { hang: true },
  ])
  must(await stage03.retry(t.id))
  const said = () => stage03.peek(t.id)?.log.map(({ text }) => text)
  // The agent says this after it has written the file, so once the line is in the log the
  // directions are there to be reused.
  await vi.waitFor(() => expect(said()).toContain('Three doors.'))
  stage03.cancel(t.id)
  expect(await done(t, stage03.state(t.id))).toMatchObject({ error: 'Stopped.', phase: 'not_started' })
  // Others may work there next.
  expect(t.checkout.git('status', '--short')).toBe('')

  // Matches the prompt for mark B alone. A and C are drawn in the same run and must be kept for
  // the next one.
  images.plan(/#065F46/, { error: { status: 500, message: 'Too many pictures.' } })
  const failed = await done(t, stage03.retry(t.id))
  expect(failed).toMatchObject({ phase: 'not_started', error: 'Mark B: Too many pictures.' })
  restart(t)
  expect(must(await stage03.state(t.id))).toMatchObject({
    error: 'Mark B: Too many pictures.',
    directions: [],
  })
  const view = await done(t, stage03.retry(t.id))
  // Run 1 is the generation and runs 2 to 4 are the three retries.
  expect(view).toMatchObject({ error: null, phase: 'review', engineRun: 4 })
  // The agent worked in runs 1 and 2. Run 3 went straight on to the marks and run 4 to the one
  // that was missing, which makes four prompts: A, B, C and B again.
  expect(t.turns()).toHaveLength(2)
  // One of them was refused.
  expect(images.prompts()).toHaveLength(4)
  // The request stands in the log once, although four runs worked on it: a retry goes on with the
  // step and doesn't repeat its lines.
  const asked = (await t.log(3)).filter(text => text.startsWith('plovin:user'))
  expect(asked).toEqual(['plovin:user Doors'])
})

test('a rework that didn’t finish leaves the directions as they were, and nothing of it behind their approval', async () => {
  const { t } = await testIdentity()
  t.planTurn(MARK, [writes()])
  await done(t, stage03.generate(t.id, { brief: BRIEF }))
  const seen = must(await stage03.decide(t.id, { kind: 'select', directionId: 'A' }))
  const other = { write: '.vask/identity/identity.json', content: 'half' }
  // Leaves two unusable files behind and then hangs, so that the stop comes in the middle of the
  // rework.
  t.planTurn(MARK, [other, { write: '.vask/identity/a/mark.png', content: 'half' }, { hang: true }])
  must(await stage03.generate(t.id, { brief: BRIEF, scope: 'selected', feedback: 'Rounder' }))
  // The mark is the second file, so by now both half-written ones are in the checkout.
  await vi.waitFor(() => expect(t.checkout.read('.vask/identity/a/mark.png')).toBe('half'))
  stage03.cancel(t.id)
  const stopped = await done(t, stage03.state(t.id))
  expect(stopped).toMatchObject({ error: 'Stopped.', phase: 'review', stage: { status: 'needs_review' } })
  // What the user has seen is still what an approval would apply to, so they needn't look again.
  expect(stopped.approves).toEqual(seen.approves)
  // As after a crash, which puts nothing back.
  writeFileSync(join(t.home, 'Plovin', 'shop', '.vask/identity/identity.json'), 'half')
  must(await approve(t))
  await untilMerged(t, seen)
  // The name comes from the finished first generation. It shows that the broken file in the
  // checkout was replaced before the merge.
  expect(onBase(t, 'identity.json')).toContain('"Ribbon"')
  restart(t)
  expect(must(await stage03.state(t.id))).toMatchObject({ phase: 'approved', error: null })
  // The rework was never finished, but `stoppedStep` offers nothing of it once the stage is
  // approved.
  expect(await stage03.retry(t.id)).toMatchObject({ error: { message: 'There is nothing to retry.' } })
})

test('one direction is made anew; who has seen the old one can’t approve it, nor what somebody has uploaded', async () => {
  const { t, images } = await testIdentity()
  t.planTurn(MARK, [writes()])
  const before = await done(t, stage03.generate(t.id, { brief: BRIEF }))
  must(await stage03.decide(t.id, { kind: 'select', directionId: 'A' }))
  const tokens = { ...before.directions[0]!.tokens, headingFont: 'Bought Sans' }
  // Keeps the view from before the regeneration. Its approval mark is used further down, when it
  // no longer fits.
  const seen = must(await stage03.decide(t.id, { kind: 'tokens', directionId: 'A', tokens }))
  const [first] = IDENTITY.directions
  const typography = { ...first!.typography, heading: { font: 'Bought Sans', weight: 700 } }
  const redder = { ...first, markPrompt: 'In #7C2D12', markColors: ['#7C2D12'], typography }
  // The prompt has to name direction A and, anywhere after that, the font that the user has put in
  // by hand. The edit would be lost if the agent were told of the original tokens only.
  t.planTurn(/This refines direction A[\s\S]*Bought Sans/, [
    { write: '.vask/identity/identity.json', content: JSON.stringify([redder]) },
  ])
  const request = { brief: BRIEF, scope: 'selected', feedback: 'Redder' } as const
  // The screen showed B as selected, but the record says A. Going on would rework a direction that
  // this user wasn't looking at, so it ends in a conflict before a turn is used.
  expect(await stage03.generate(t.id, { ...request, selected: 'B' })).toMatchObject({
    error: { message: 'Direction A has been selected meanwhile. Look at it, then regenerate.' },
  })
  const asked = stage03.generate(t.id, { ...request, selected: 'A' })
  expect(must(await asked)).toMatchObject({ working: { direction: 'A' } })
  const view = await done(t, asked)
  // The first three prompts belong to the first generation. After them comes a single one, since B
  // and C aren't drawn again.
  expect(images.prompts().slice(3)).toEqual(['In #7C2D12'])
  // The empty object matches whatever A has become; B and C must equal what they were.
  expect(view).toMatchObject({ selected: 'A', directions: [{}, before.directions[1], before.directions[2]] })
  expect(view.directions[0]?.svg.color).not.toBe(seen.directions[0]?.svg.color)
  // The agent has only kept it.
  const guide = view.deliverables.find(({ fileName }) => fileName === 'styleguide.md')?.content
  expect(guide).toContain('| Headings | Bought Sans |')
  // Only Inter is said to be on Google Fonts. "Bought Sans" came from the user, so the style guide
  // must not send anybody there for it.
  expect(guide).toContain('\n\nInter is on Google Fonts.\n')
  expect(await stage03.approve(t.id, seen.approves!.mark)).toMatchObject({
    error: { code: 'conflict', message: 'Logo direction A changed. Look at it, then approve.' },
  })

  const logo = view.artifacts['logo.svg']!
  // Somebody uploads another logo past the stage. The approval has to save the selected
  // direction's drawing again, or the merge would take a file that nobody saw on the screen.
  must(await createArtifactVersion(logo.id, { producedByRunId: null, content: '<svg/>', note: null }))
  const approved = must(await approve(t))
  const color = approved.directions[0]!.svg.color
  expect(must(await getArtifactContent(logo.id))).toBe(color)
  await untilMerged(t, approved)
})

/** To a pipeline that has no such stage. */
async function switchPipeline(t: TestStages) {
  // Publishes a template without the stage and moves the project to it. `if-match` names the new
  // template's first revision, and the returned kinds show whether the switch went through.
  const stages = STANDARD.filter(({ kind }) => kind !== 'visual_identity')
  const { id } = must(await call<{ id: string }>('POST', '/templates', { name: 'Plain', stages }))
  must(await call('POST', `/templates/${id}/publish`, undefined, { 'if-match': `"${id}:1"` }))
  return must(await applyTemplateSwitch(t.id, id, 1)).stages.map(({ kind }) => kind)
}

test.each([
  ['without models', []],
  ['with models that only write', ['m1', 'm2']],
])('where nobody can draw, nothing is begun or paid for: a server %s', async (_, names) => {
  // An empty list means no model server at all. Otherwise there is one, but none of its models can
  // draw.
  const models = names.length ? (await imageModel(...names)).models : undefined
  const t = await testStages({ upTo: 'visual_identity', models })
  // Puts a run in the queue first, as the pipeline does. The refusal has to close it, which shows
  // below as "canceled"; left waiting, it would keep the stage from being taken out of the
  // pipeline.
  must(await startRun(t.id, 3, { trigger: 'auto' }))
  const refused = await stage03.generate(t.id, { brief: BRIEF })
  expect(refused).toMatchObject({ error: { code: 'no_images' } })
  expect(stage03.peek(t.id)).toMatchObject({
    noImages: true,
    phase: 'not_started',
    working: null,
    waits: 'An image model, or a logo of your own',
  })
  expect(t.turns()).toEqual([])
  expect(must(await listStageRuns(t.id, 3)).map(({ status }) => status)).toEqual(['canceled'])
  // Also when the project has changed meanwhile.
  expect(must(await stage03.state(t.id))).toMatchObject({ noImages: true, stage: { status: 'not_started' } })
  expect(await switchPipeline(t)).not.toContain('visual_identity')
})

test('a server that lists an image model but has none leads to the ways that are left', async () => {
  const { t, images } = await testIdentity()
  const missing = { error: { status: 404, message: 'No such model' } }
  // The model is listed, so the check at the start lets the request through and the gap shows only
  // while drawing. Just two refusals are planned; the retry further down gets its pictures.
  images.plan('POST /v1/images/generations', missing, missing)
  t.planTurn(MARK, [writes(), { say: 'Three doors.' }])
  const view = await done(t, stage03.generate(t.id, { brief: BRIEF }))
  expect(view).toMatchObject({
    noImages: true,
    error: expect.stringContaining('Connect ChatGPT, upload a logo'),
    waits: expect.stringMatching(/^An image/),
  })
  // Neither holds it in the pipeline.
  expect(must(await listStageRuns(t.id, 3)).map(({ status }) => status)).toEqual(['canceled'])
  expect(must(await stage03.state(t.id))).toMatchObject({ noImages: true, stage: { status: 'not_started' } })

  // The directions aren't paid for again.
  const after = await done(t, stage03.retry(t.id))
  expect(after).toMatchObject({ phase: 'review', noImages: false, error: null })
  expect(t.turns()).toHaveLength(1)
})

const LOGO = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><path fill="#0F7287" d="M0 0h8v8H0z"/></svg>`
/**
 * Complete together with a logo: colors and both fonts are there, so nothing is left for an agent.
 * Taking one font away, as a later test does, turns the task into "complete".
 */
const KIT: Omit<KitInput, 'logo'> = {
  logoDark: null,
  colors: [
    { name: 'Sea', role: 'Primary', hex: '#0F7287' },
    { name: 'Night', role: 'Text', hex: '#101820' },
    { name: 'Paper', role: 'Surface', hex: '#FFFFFF' },
  ],
  headingFont: { family: 'Lora', weight: 700 },
  bodyFont: { family: 'Inter', weight: 400 },
  notes: '',
}

/**
 * Writes the file, queues it as the dialog's answer and returns the token that a request sends in
 * place of the drawing.
 */
async function pickLogo(t: TestStages, svg = LOGO): Promise<string> {
  writeFileSync(join(t.folder, 'sea.svg'), svg)
  t.shell.answers.push([join(t.folder, 'sea.svg')])
  return must(await stage03.pickLogo(t.shell.windows.create()))!.token
}

test('a complete brand is used as it is, and a logo stands in the log once', async () => {
  const t = await testStages({ upTo: 'visual_identity' })
  // Blows the path up to more than 300,000 characters, far above the 100,000 by which the log is
  // searched below, so each copy of the logo there would be counted.
  const token = await pickLogo(t, LOGO.replace('M0 0', `M${'0 '.repeat(150_000)}0`))
  const view = await done(t, stage03.generate(t.id, { brief: BRIEF, kit: { ...KIT, logo: { token } } }))
  expect(view).toMatchObject({
    phase: 'review',
    selected: 'A',
    directions: [{ name: 'Your brand', imageBy: 'upload', tokens: { headingFont: 'Lora' } }],
  })
  expect(view.log.map(({ text }) => text)).toEqual(
    expect.arrayContaining(['using your brand kit as it is — nothing to generate', 'direction A ready']),
  )
  // The second generation sends no token, only that the last run's logo stays. It must find the
  // drawing again without writing it to the log a second time.
  const again = await done(t, stage03.generate(t.id, { brief: BRIEF, kit: { ...KIT, logo: { keep: true } } }))
  expect(again.directions[0]?.svg.color).toBe(view.directions[0]?.svg.color)
  expect((await t.log(3)).filter(text => text.length > 100_000)).toHaveLength(1)
  // The log that people read must not carry the drawing either, although the raw one has it.
  const shownLog = must(await getRunLogs(view.run!.id)).lines.map(({ text }) => text.length)
  expect(Math.max(...shownLog)).toBeLessThan(5000)
  expect(t.turns()).toEqual([])
  const approved = must(await approve(t))
  await untilMerged(t, approved)
  expect(t.remote.subjects('main')).toContain('docs(stage-03): use the brand kit as it is')
  restart(t)
  expect(must(await stage03.state(t.id))).toEqual(approved)
})

test('directions that an own logo has replaced don’t get to the base branch', async () => {
  const { t } = await testIdentity()
  t.planTurn(MARK, [writes()])
  await done(t, stage03.generate(t.id, { brief: BRIEF }))
  // Lists the files on the stage's own branch, where the replaced directions were committed.
  const tracked = () => t.remote.git('ls-tree', '-r', '--name-only', 'plovin/stage-03-visual-identity')
  expect(tracked()).toMatch(/identity\/b\/logo\.svg/)
  const token = await pickLogo(t)
  const view = await done(t, stage03.generate(t.id, { brief: BRIEF, kit: { ...KIT, logo: { token } } }))
  must(await approve(t))
  await untilMerged(t, view)
  // An own logo makes a single direction, A. The folders of B and C, which the branch had before,
  // must be gone, and A's hold the new logo's three versions.
  const left = t.remote.git('ls-tree', '-r', '--name-only', 'main').match(/identity\/[abc]\/.*/g)
  expect(left).toEqual(
    ['a/logo-inverse.svg', 'a/logo-mono.svg', 'a/logo.svg'].map(name => `identity/${name}`),
  )
})

test('a brand with gaps is completed around the picture of its logo', async () => {
  const t = await testStages({ upTo: 'visual_identity' })
  const file = join(t.folder, 'sea.png')
  writeFileSync(file, picture(['#0F7287', '#101820']))
  t.shell.answers.push([file])
  const { token } = must(await stage03.pickLogo(t.shell.windows.create()))!
  t.planTurn(/completes the brand around the user’s logo/, [{ hang: true }])
  // The missing body font is the gap, so an agent is needed, but nothing has to be drawn. That is
  // why this test gets by without an image model.
  const kit = { ...KIT, bodyFont: null, logo: { token } }
  must(await stage03.generate(t.id, { brief: BRIEF, kit }))
  await vi.waitFor(() => expect(t.turns()).toHaveLength(1))
  stage03.cancel(t.id)
  await done(t, stage03.state(t.id))
  // The picked picture has to outlast both the stop and the restart, since the retry below sends
  // no logo again.
  restart(t)
  t.planTurn(MARK, [writes('A')])
  const view = await done(t, stage03.retry(t.id))
  // Lora is the user's and stays; Inter fills the gap from the agent's proposal.
  expect(view).toMatchObject({
    error: null,
    selected: 'A',
    directions: [{ imageBy: 'upload', tokens: { headingFont: 'Lora', bodyFont: 'Inter' } }],
  })
  expect(view.directions[0]?.tokens.colors.map(({ hex }) => hex)).toEqual(
    expect.arrayContaining(['#0F7287', '#101820', '#FFFFFF']),
  )
  must(await approve(t))
  await untilMerged(t, view)
  // The drawing traced from the picture and the picture itself both reach the base branch.
  for (const name of ['logo.svg', 'logo-upload.png']) expect(onBase(t, `brand/${name}`)).toBeTruthy()
})

async function connectChatGpt(t: TestStages) {
  t.add('codex')
  must(await call('PUT', '/integrations/chatgpt', { connectionType: 'cli', status: 'connected', config: {} }))
}

const drawn = (id: string) => ({
  write: `.vask/identity/${id}/mark.png`,
  base64: picture(['#1D4ED8', '#F97316']).toString('base64'),
})

test('ChatGPT draws its own marks, and the platform those that it leaves out', async () => {
  const { t, images } = await testIdentity()
  await connectChatGpt(t)
  // Draws A and B and leaves C out. The platform's model is then asked once, for C alone.
  t.planTurn(MARK, [writes(), drawn('a'), drawn('b')], 'codex')
  const view = await done(t, stage03.generate(t.id, { brief: BRIEF }))
  expect(view).toMatchObject({ error: null, engine: 'chatgpt', engineNote: null })
  expect(view.directions.map(({ imageBy }) => imageBy)).toEqual(['chatgpt', 'chatgpt', 'plovin_platform'])
  expect(images.prompts()).toHaveLength(1)
  const { id } = view.artifacts['logo.svg']!
  // Nothing is selected yet, so `logo.svg` is that of the first direction, whose mark ChatGPT
  // drew.
  expect(must(await producers(t.id, [id]))).toMatchObject({ [id]: { engine: 'chatgpt' } })
})

test('where the platform’s image model turns out to be missing, ChatGPT draws once it is connected', async () => {
  const { t, images } = await testIdentity()
  const missing = { error: { status: 404, message: 'No such model' } }
  // More refusals than the test uses up, so the platform can't draw at any point and the marks
  // must come from ChatGPT.
  images.plan('POST /v1/images/generations', ...Array.from({ length: 20 }, () => missing))
  t.planTurn(MARK, [writes()])
  expect(await done(t, stage03.generate(t.id, { brief: BRIEF }))).toMatchObject({ noImages: true })
  await connectChatGpt(t)
  // The directions exist already, so ChatGPT gets a turn for each, told to refine just that one.
  // The ids are in capitals, their folders in small letters.
  for (const id of ['A', 'B', 'C']) {
    t.planTurn(new RegExp(`This refines direction ${id}`), [writes(id), drawn(id.toLowerCase())], 'codex')
  }
  const view = await done(t, stage03.retry(t.id))
  expect(view).toMatchObject({ phase: 'review', noImages: false, error: null })
  expect(view.directions.map(({ imageBy }) => imageBy)).toEqual(['chatgpt', 'chatgpt', 'chatgpt'])
  // The directions themselves aren't paid for again.
  expect(t.turns().map(({ double }) => double)).toEqual(['claude', 'codex', 'codex', 'codex'])
})

/**
 * A short pipeline whose identity stage has an automatic gate. `mode` decides whether that stage
 * may begin by itself or needs a brand from the user.
 */
const pipeline = (mode: string | null) => {
  const stage = (kind: string) => ({ id: kind, kind, name: kind, artifactName: '', tools: [], gate: 'auto' })
  const stages = [
    { ...stage('premise'), gate: 'approval' },
    { ...stage('visual_identity'), mode },
  ]
  const content = JSON.stringify({ apiVersion: 'plovin/v1', spec: { kind: 'linear', stages } })
  return { pipelineFile: { content } }
}

test('where nobody is there to choose, A is, and the log says so', async () => {
  const { t } = await testIdentity(pipeline(null))
  t.planTurn(MARK, [writes()])
  const view = await done(t, stage03.begin(t.id))
  // Nobody has filled in a brief, so the brand takes the project's name. With the automatic gate
  // the stage goes all the way to "approved" without a decision from a person.
  expect(view).toMatchObject({ phase: 'approved', selected: 'A', brief: { brandName: 'Shop' } })
  expect(view.log.map(({ text }) => text)).toContain('selected direction A')
  await untilMerged(t, view)
})

test('a brand that only a person has is waited for', async () => {
  const { t } = await testIdentity(pipeline('brand_kit'))
  // The refusal comes before a generation begins: `working` stays null, and the stage says what it
  // waits for.
  expect(await stage03.begin(t.id)).toMatchObject({ error: { code: 'open_stage' } })
  expect(stage03.peek(t.id)).toMatchObject({ mode: 'brand_kit', working: null, waits: 'Your brand kit' })
})
