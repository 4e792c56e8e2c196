// An identity that was there before: what later runs, other people and other iterations leave of it.

import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { picture } from '../../../../test/doubles/agents/picture.mjs'
import { IDENTITY } from '../../../../test/doubles/agents/sample-product.mjs'
import { remember } from '../../../core/process'
import {
  appendRunLogs,
  call,
  createArtifactVersion,
  getArtifacts,
  patchRun,
  startIteration,
  startRun,
} from '../../../session'
import { must } from '../../../session/for-tests'
import { line } from '../../common/log'
import { type TestStages, testStages } from '../../for-tests'
import { startApplication } from '../../whole-applications'
import { formerBrandFiles } from './brand-files'
import { KIT, LOGO } from './fixtures'
import { approve, done, imageModel, restart } from './for-tests'
import type { IdentityInputs, Stage03Memory } from './memory'
import { stage03 } from './operations'
import type { KitInput } from './records'

const MARK = /stage 03 — Visual identity/
const PROPOSAL = { write: '.vask/identity/identity.json', content: JSON.stringify(IDENTITY) }

/** A run that is stopped while its agent thinks. */
async function stopped(t: TestStages, request: Parameters<typeof stage03.generate>[1]) {
  // Turns from before are counted first, because a test may already have had some. One more than
  // that means that this request's agent has really begun.
  const before = t.turns().length
  t.planTurn(MARK, [{ hang: true }])
  must(await stage03.generate(t.id, request))
  // The planned turn hangs, so it can't end by itself. Cancelling without this wait could stop the
  // run before its agent was asked, which is another case than the one that is meant here.
  await vi.waitFor(() => expect(t.turns()).toHaveLength(before + 1))
  stage03.cancel(t.id)
  return done(t, stage03.state(t.id))
}

test('neither a late edit of somebody else nor a rework that was stopped changes what was approved', async () => {
  const images = await imageModel()
  const t = await testStages({ upTo: 'visual_identity', models: images.models })
  t.planTurn(MARK, [PROPOSAL])
  await done(t, stage03.generate(t.id, {}))
  const { run, directions } = must(await stage03.decide(t.id, { kind: 'select', directionId: 'B' }))
  const approved = must(await approve(t))

  // The radius of 31 stands for an edit that was made without knowing of the approval. It goes
  // straight into the run's log with `approvals: 0`, past `stage03.decide`, as a line would that
  // arrives late from elsewhere. If it counted, the deliverables would differ from the approved
  // ones.
  const tokens = { ...directions[1]!.tokens, radius: 31 }
  const decision = { kind: 'tokens', directionId: 'B', tokens, approvals: 0 }
  must(await appendRunLogs(run!.id, [line.event({ type: 'decision', decision })], 'late'))
  // The first pass asks the application that goes on running, the second one asks after a restart.
  // Both have to ignore the late line.
  for (const again of [() => {}, () => restart(t)]) {
    again()
    expect(must(await stage03.state(t.id))).toMatchObject({
      unsaved: false,
      deliverables: approved.deliverables,
    })
  }

  // A new SPEC.md that is approved makes the identity stale, yet its phase stays "approved" until
  // somebody starts a rework.
  const spec = must(await getArtifacts(t.id)).find(({ fileName }) => fileName === 'SPEC.md')!
  must(await createArtifactVersion(spec.id, { producedByRunId: null, content: '# New\n', note: null }))
  must(await call('POST', `/projects/${t.id}/stages/1/approve`, {}))
  expect(must(await stage03.state(t.id))).toMatchObject({ phase: 'approved', stage: { stale: true } })
  // The rework is stopped before it has a proposal, and new directions enter the log only
  // together, at the end of `makeDirections`. So the next approval has the same deliverables as
  // the first one.
  expect(await stopped(t, {})).toMatchObject({ error: 'Stopped.', stage: { status: 'needs_review' } })
  expect(must(await approve(t))).toMatchObject({ phase: 'approved', deliverables: approved.deliverables })
})

/**
 * Gives the option for `testStages` that replaces the pipeline with a loop of the given kinds.
 * Each kind serves as the stage's id too, so `phases` and `reentryStageId` refer to stages by
 * kind.
 */
const pipeline = (kinds: string[], phases: object[], reentryStageId: string) => {
  const stages = kinds.map(kind => ({
    id: kind,
    kind,
    name: kind,
    artifactName: '',
    tools: [],
    gate: 'approval',
  }))
  const spec = { kind: 'loop', stages, loop: { reentryStageId, phases } }
  return { pipelineFile: { content: JSON.stringify({ apiVersion: 'plovin/v1', spec }) } }
}

test('a brand from an earlier iteration is still whole when it is completed anew', async () => {
  const kinds = ['premise', 'visual_identity', 'features', 'implementation']
  // The loop is entered again at "features", which comes after the identity. A second iteration
  // therefore carries the brand over instead of making it anew.
  const t = await testStages({ upTo: 'visual_identity', ...pipeline(kinds, [], 'features') })
  // As databases are often called.
  remember('POSTGRES_DB', 'tidewatch')
  // The logo has the brand's name in its title, and the same word was just remembered as the value
  // of a variable. If that value was masked on the way through the log, the comparisons with
  // `first` below would fail.
  writeFileSync(
    join(t.folder, 'sea.svg'),
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><title>tidewatch</title><path fill="#0F7287" d="M0 0h8v8H0z"/></svg>',
  )
  t.shell.answers.push([join(t.folder, 'sea.svg')])
  const { token } = must(await stage03.pickLogo(t.shell.windows.create()))!
  const brief = { brandName: 'tidewatch', category: '', audience: '', tone: [], constraints: [] }
  // The first run brings the logo by its token. The later one only says `keep`, so its logo has to
  // be found in the kit of the run before, which belongs to the earlier iteration.
  const kit = (logo: KitInput['logo']): KitInput => ({ ...KIT, logo, logoDark: null })
  t.planTurn(MARK, [PROPOSAL])
  await done(t, stage03.generate(t.id, { brief, kit: kit({ token }) }))
  // The first deliverable is the logo. The color from the user's file shows that it is theirs and
  // not one that was drawn.
  const [first] = must(await approve(t)).deliverables
  expect(first?.content).toContain('#0F7287')

  must(await startIteration(t.id, { force: true }))
  expect(must(await stage03.state(t.id))).toMatchObject({ stage: { carried: { fromIteration: 1 } } })
  await stopped(t, { brief, kit: kit({ keep: true }), feedback: 'Rounder' })
  restart(t)
  // A completion that was stopped must not have touched the logo that was carried over, also when
  // the state is read anew after a restart.
  expect(must(await stage03.state(t.id)).deliverables[0]).toEqual(first)
  // This turn is planned only for a prompt with "Rounder". The retry gets no request, so the
  // feedback has to come from what the stopped run had noted.
  t.planTurn(/Rounder/, [PROPOSAL])
  await done(t, stage03.retry(t.id))
  restart(t)
  // Nobody decides anything in this test: with the user's own logo, direction A is selected
  // without a click.
  expect(must(await stage03.state(t.id))).toMatchObject({ phase: 'review', selected: 'A' })
  const { deliverables } = must(await approve(t))
  expect(deliverables[0]).toEqual(first)
  expect(deliverables.at(-1)?.content).toMatch(/^# styleguide.md — tidewatch\n/)
})

test('a brand that is called like a secret keeps its name, also when it was approved without a clone', async () => {
  const images = await imageModel()
  const t = await testStages({ upTo: 'visual_identity', models: images.models, name: 'harborlight' })
  // The name of the project, which the styleguide takes as the brand's, is now a remembered value
  // as well.
  remember('POSTGRES_USER', 'harborlight')
  t.planTurn(MARK, [PROPOSAL])
  const { directions } = await done(t, stage03.generate(t.id, {}))
  const clone = t.checkout.path
  // With the clone moved away, the choice, the edit and the approval have to work without any
  // checkout, so the approved files can't be put into the repository yet.
  renameSync(clone, `${clone}.away`)
  restart(t)
  must(await stage03.state(t.id))
  must(await stage03.decide(t.id, { kind: 'select', directionId: 'B' }))
  const tokens = { ...directions[1]!.tokens, radius: 13 }
  must(await stage03.decide(t.id, { kind: 'tokens', directionId: 'B', tokens }))
  const { deliverables } = must(await approve(t))
  renameSync(`${clone}.away`, clone)
  restart(t)
  // The clone is back and nobody approves again. After this call the files still have to reach the
  // main branch, with the brand's name unmasked.
  must(await stage03.state(t.id))
  await vi.waitFor(() => {
    const onBase = t.remote.at('main', '.vask/identity/styleguide.md')
    expect(onBase).toBe(deliverables.at(-1)?.content.trimEnd())
    expect(onBase).toMatch(/^# styleguide.md — harborlight\n/)
  })
})

test('work that is sent back goes to the direction that was chosen, with the reason', async () => {
  const images = await imageModel()
  const kinds = ['premise', 'visual_identity', 'screen_flow', 'implementation']
  // A failure in the phase "Screens" sends the work back to the identity, which lies in an earlier
  // phase.
  const back = { action: 'return', returnToStageId: 'visual_identity', maxAttempts: 3 }
  const phases = [
    { id: 'brand', name: 'Brand', stageIds: ['visual_identity'] },
    { id: 'screens', name: 'Screens', stageIds: ['screen_flow'], onFailure: back },
  ]
  const t = await testStages({
    upTo: 'visual_identity',
    models: images.models,
    ...pipeline(kinds, phases, 'visual_identity'),
  })
  t.planTurn(MARK, [PROPOSAL])
  await done(t, stage03.generate(t.id, {}))
  must(await stage03.decide(t.id, { kind: 'select', directionId: 'B' }))
  must(await approve(t))
  // Stage 3 is `screen_flow` here, the third of `kinds`. Its run is made to fail by hand, and the
  // message of the failure is the reason that the identity's agent must be told.
  const { id } = must(await startRun(t.id, 3, { trigger: 'user' }))
  must(await patchRun(id, { status: 'running' }))
  must(await patchRun(id, { status: 'failed', error: { code: 'error', message: 'It is too wide.' } }))

  // The prompt has to name direction B and, any number of lines later, the reason. `begin` is
  // given neither: both come from what was decided and from the run that failed.
  t.planTurn(/This refines direction B(.|\n)*It is too wide\./, [PROPOSAL])
  const view = await done(t, stage03.begin(t.id))
  expect(view).toMatchObject({ error: null, selected: 'B', stage: { status: 'needs_review' } })
  // Only B is refined, and the user still has three directions to choose from.
  expect(view.directions).toHaveLength(3)
})

test('a colleague goes on with what couldn’t be saved', async () => {
  const images = await imageModel()
  const t = await testStages({ upTo: 'visual_identity', models: images.models })
  t.planTurn(MARK, [PROPOSAL])
  // The real function is kept before the spy takes its place. Calling `globalThis.fetch` inside
  // the replacement would call the replacement again, without end.
  const { fetch } = globalThis
  const broken = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    // Only the upload of artifacts fails. The agent's turn and the pictures succeed, so everything
    // that costs money exists by the time the saving breaks.
    if (init?.method === 'POST' && String(url).endsWith('/artifacts')) throw new TypeError('fetch failed')
    return fetch(url, init)
  })
  const { error } = await done(t, stage03.generate(t.id, {}))
  expect(error).toMatch(/^Couldn’t upload logo.svg/)
  // The connection has to work again before the colleague's application starts, or their retry
  // would fail in the same way.
  broken.mockRestore()

  const ben = await startApplication(t, { person: await t.colleague() })
  expect(await ben.view('visual_identity')).toMatchObject({ error, phase: 'review' })
  await ben.ask('visual_identity.retry', t.id)
  expect(await ben.idle('visual_identity')).toMatchObject({
    error: null,
    stage: { status: 'needs_review' },
  })
  // Still one turn and three pictures, one for each direction: the colleague's retry has only
  // saved what was already made.
  expect(t.turns()).toHaveLength(1)
  expect(images.prompts()).toHaveLength(3)
})

test('ChatGPT is asked again only for the mark that is missing, where nobody else can draw it', async () => {
  // No image models are given here, so the agent itself has to write each mark as a file.
  const t = await testStages({ upTo: 'visual_identity' })
  t.add('codex')
  must(await call('PUT', '/integrations/chatgpt', { connectionType: 'cli', status: 'connected', config: {} }))
  // A step of a planned turn that writes a picture in one color as the mark of the direction `id`.
  const drawn = (id: string, color: string) => ({
    write: `.vask/identity/${id}/mark.png`,
    base64: picture([color]).toString('base64'),
  })
  // The agent draws A and B and then hangs, so the application ends while C is missing.
  t.planTurn(MARK, [PROPOSAL, drawn('a', '#1D4ED8'), drawn('b', '#065F46'), { hang: true }], 'codex')
  const first = await startApplication(t)
  await first.ask('visual_identity.generate', t.id, {})
  // B is written after A, so once it is there both are.
  await vi.waitFor(() => expect(t.checkout.read('.vask/identity/b/mark.png')).toBeTruthy())
  first.end()

  const app = await startApplication(t)
  // The retry has to ask for C alone. A prompt for all three directions wouldn't match, and the
  // turn would have no answer.
  const missing = /This refines direction C/
  // A white one is none.
  t.planTurn(missing, [PROPOSAL, drawn('c', '#FFFFFF')], 'codex')
  await app.ask('visual_identity.retry', t.id)
  const { error } = await app.idle('visual_identity')
  expect(error).toMatch(/^Mark C came back without/)
  t.planTurn(missing, [PROPOSAL, drawn('c', '#7C2D12')], 'codex')
  await app.ask('visual_identity.retry', t.id)
  const view = await app.idle('visual_identity')
  expect(view).toMatchObject({ phase: 'review', error: null })
  // A and B still count as drawn by ChatGPT, although they come from the turn that was cut off.
  expect(view.directions.map(({ imageBy }) => imageBy)).toEqual(['chatgpt', 'chatgpt', 'chatgpt'])
  // The turn that hung, the one with the white mark and the one with the good mark.
  expect(t.turns()).toHaveLength(3)
})

test('of a brand that was given up nothing stays, and nothing else goes', async () => {
  const path = mkdtempSync(join(tmpdir(), 'brand-'))
  onTestFinished(() => rmSync(path, { recursive: true }))
  const folder = join(path, '.vask/identity/brand')
  mkdirSync(folder, { recursive: true })
  // The first three names are such as `brandFiles` writes. The guide is somebody else's and must
  // not turn up in any result below.
  for (const name of ['logo.svg', 'logo-upload.png', 'logo-dark.svg', 'guide.pdf']) {
    writeFileSync(join(folder, name), name)
  }
  const record = { checkout: { path, display: '~/shop' } } as Stage03Memory
  // Gives the sorted names of the files that would be deleted, for a present logo and the names of
  // the `brand` files that are about to be written.
  const former = async (logo: typeof LOGO | null, ...brand: string[]) => {
    const asked = { kit: logo && { ...KIT, logo } } as IdentityInputs
    const files = brand.map(name => ({ path: `.vask/identity/brand/${name}`, content: '' }))
    return (await formerBrandFiles(record, asked, files)).map(file => file.path.split('/').at(-1)).sort()
  }
  expect(await former(null)).toEqual(['logo-dark.svg', 'logo-upload.png', 'logo.svg'])
  // The logo was made of a picture that isn't uploaded again, so logo-upload.png is still in use
  // and stays. logo.svg is being written anew, which leaves only the dark logo to delete.
  expect(await former({ ...LOGO, from: 'raster' }, 'logo.svg')).toEqual(['logo-dark.svg'])
  // A new picture with another extension replaces the old one. Writing the .jpg wouldn't overwrite
  // the .png, so the .png has to be deleted.
  expect(await former({ ...LOGO, from: 'raster' }, 'logo.svg', 'logo-upload.jpg')).toContain(
    'logo-upload.png',
  )
  // This logo doesn't come from a picture, so an uploaded picture that still lies there belongs to
  // a former logo.
  expect(await former(LOGO, 'logo.svg')).toEqual(['logo-dark.svg', 'logo-upload.png'])
})
