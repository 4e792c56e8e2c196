/*
 * Takes projects through more than one iteration, with both definition stages in a loop that comes
 * back to the features. Stage 1 gets its SPEC approved, stage 2 its list, and the approval of the
 * implementation makes that list live before the next iteration starts. The tests then check which
 * features count as live, which ones come back from the backlog, and which ids a new list gets
 * from that. They also check what happens to the SPEC and to a document that replaces the
 * generated one.
 */
import { expect, test, vi } from 'vitest'
import {
  approveStage,
  createArtifactVersion,
  createBacklogItem,
  getArtifactContent,
  listIterations,
  patchRun,
  startIteration,
  startRun,
} from '../../session'
import { must } from '../../session/for-tests'
import { testStages } from '../for-tests'
import { registerDefinitionStages, stage01, stage02 } from '.'

/** A release leads to the next iteration at the features. */
const pipeline = (kinds: string[]) => ({
  apiVersion: 'plovin/v1',
  spec: {
    kind: 'loop',
    stages: kinds.map(kind => ({
      id: kind,
      kind,
      name: kind,
      artifactName: '',
      tools: [],
      gate: 'approval',
    })),
    loop: { reentryStageId: 'features', phases: [] },
  },
})

test('an iteration adds to what is live, and may still change the SPEC', async () => {
  const content = JSON.stringify(pipeline(['premise', 'features', 'implementation']))
  const t = await testStages({ pipelineFile: { content } })
  registerDefinitionStages()
  const idle = async (stage: typeof stage01 | typeof stage02) =>
    vi.waitFor(() => expect(stage.peek(t.id)?.working).toBe(null), { interval: 20 })
  // Names only: the stage has to fill in the other fields itself.
  const features = (...names: string[]) => ({
    write: '.vask/specs/features.json',
    content: JSON.stringify(names.map(name => ({ name }))),
  })

  t.planTurn(/vask:start/, [{ write: '.vask/specs/SPEC.md', content: '# One\n' }])
  must(await stage01.start(t.id))
  await idle(stage01)
  must(await stage01.approve(t.id, stage01.peek(t.id)?.approves?.mark ?? ''))
  // These words are in the prompt for a product that has nothing live yet. The prompt for an
  // addition is matched by other words below, so a wrong prompt finds no planned turn.
  t.planTurn(/8 to 20 features/, [features('Sales', 'Refunds')])
  must(await stage02.generate(t.id, { prioritization: 'MoSCoW', targetRelease: '', instructions: '' }))
  await idle(stage02)
  // Left out here, Refunds must turn up in the backlog of the next iteration, while Sales ships.
  must(await stage02.decide(t.id, { kind: 'include', featureId: 'refunds', included: false }))
  must(await stage02.approve(t.id, stage02.peek(t.id)?.approves?.mark ?? ''))

  await t.approve('implementation')
  const asked = must(await createBacklogItem(t.id, { kind: 'incident', title: 'Orders get lost' }))
  must(await startIteration(t.id))
  // The list starts empty, and the release proposed is v2, after the number of the iteration. The
  // backlog holds both what was reported and what was left out.
  expect(must(await stage02.state(t.id))).toMatchObject({
    phase: 'not_started',
    features: [],
    iteration: 2,
    shipped: [{ id: 'sales', iteration: 1 }],
    inputs: { targetRelease: 'v2' },
    backlog: [{ title: 'Orders get lost' }, { title: 'Refunds' }],
  })
  // An agent that lists what is live already gives it another id, unless it comes back from the backlog.
  const list = [{ name: 'Sales', answers: [asked.id] }, { name: 'Refunds' }]
  t.planTurn(/iteration 2 adds to the live product/, [
    { write: '.vask/specs/features.json', content: JSON.stringify(list) },
  ])
  must(await stage02.generate(t.id, { prioritization: 'MoSCoW', targetRelease: 'v2', instructions: '' }))
  await idle(stage02)
  // The id sales belongs to the live feature, so the new one becomes sales-2. Refunds was never
  // released and keeps its id.
  expect(stage02.peek(t.id)?.features.map(({ id }) => id)).toEqual(['sales-2', 'refunds'])
  expect(t.turns().at(-1)?.prompt).toContain('"featureId": "refunds"')
  expect(t.turns().at(-1)?.prompt).toContain(asked.id)
  // The link to the backlog item must come from the records, not only from the agent's file.
  stage02.forget(t.id)
  expect(must(await stage02.state(t.id)).features[0]?.answers).toEqual([asked.id])

  expect(must(await stage01.state(t.id))).toMatchObject({
    phase: 'approved',
    stage: { carried: { fromIteration: 1 } },
  })
  // The agent fails before it writes anything. The request alone has reopened the SPEC, and this
  // must still be so after memory is dropped.
  t.planTurn(/Change request/, [{ exit: 1 }])
  must(await stage01.requestChanges(t.id, 'Add a wallet'))
  await idle(stage01)
  stage01.forget(t.id)
  expect(must(await stage01.state(t.id))).toMatchObject({ phase: 'spec_review' })
  // What was carried over can go on as it was, without another agent's turn.
  expect(must(await stage01.approve(t.id, stage01.peek(t.id)?.approves?.mark ?? ''))).toMatchObject({
    phase: 'approved',
    spec: { currentVersion: 1 },
    stage: { carried: { fromIteration: 1 } },
  })
  // The same failure once more, this time followed by a retry instead of an approval.
  t.planTurn(/Change request/, [{ exit: 1 }])
  must(await stage01.requestChanges(t.id, 'Add a wallet'))
  await idle(stage01)
  // The pattern needs the user's words in the prompt of the retry, which is called without them.
  // Only now is there a second version of the SPEC.
  t.planTurn(/Change request.*Add a wallet/, [{ write: '.vask/specs/SPEC.md', content: '# Two\n' }])
  must(await stage01.retry(t.id))
  await idle(stage01)
  expect(must(await stage01.approve(t.id, stage01.peek(t.id)?.approves?.mark ?? ''))).toMatchObject({
    phase: 'approved',
    spec: { currentVersion: 2 },
  })
})

/** A project whose SPEC is approved. */
async function specified() {
  const content = JSON.stringify(pipeline(['premise', 'features', 'implementation']))
  const t = await testStages({ pipelineFile: { content } })
  registerDefinitionStages()
  t.planTurn(/vask:start/, [{ write: '.vask/specs/SPEC.md', content: '# One\n' }])
  must(await stage01.start(t.id))
  await vi.waitFor(() => expect(stage01.peek(t.id)?.working).toBe(null), { interval: 20 })
  must(await stage01.approve(t.id, stage01.peek(t.id)?.approves?.mark ?? ''))

  // Makes a list from names alone and waits for its end. It fits only while nothing is live,
  // because the turn is planned for the prompt of a first list.
  const generate = async (names: string[]) => {
    t.planTurn(/8 to 20 features/, [
      { write: '.vask/specs/features.json', content: JSON.stringify(names.map(name => ({ name }))) },
    ])
    must(await stage02.generate(t.id, { prioritization: 'MoSCoW', targetRelease: '', instructions: '' }))
    await vi.waitFor(() => expect(stage02.peek(t.id)?.working).toBe(null), { interval: 20 })
  }
  return { t, generate }
}

test('the features of a document that somebody has uploaded are chosen, whatever is ticked in the list', async () => {
  const { t, generate } = await specified()
  await generate(['Sales', 'Refunds'])
  const { product, preview } = stage02.peek(t.id)!
  // The generated document with one feature renamed, so it can be read like the original but no
  // longer agrees with the list.
  const content = preview!.replaceAll('Refunds', 'Vouchers')
  must(await createArtifactVersion(product!.id, { producedByRunId: null, content, note: null }))
  // Brings the uploaded version into the view, so that the mark below covers it and the approval
  // isn't refused.
  must(await stage02.state(t.id))
  must(await stage02.approve(t.id, stage02.peek(t.id)?.approves?.mark ?? ''))
  const [iteration] = must(await listIterations(t.id))
  expect(iteration?.features.map(({ id, name }) => [id, name])).toEqual([
    ['sales', 'Sales'],
    ['vouchers', 'Vouchers'],
  ])
  stage02.forget(t.id)
  const { features, uploaded } = must(await stage02.state(t.id))
  // The list follows the document: Refunds isn't in it and is unticked, though nobody did that,
  // and Vouchers is added.
  expect(features.map(({ id, included }) => [id, included])).toEqual([
    ['sales', true],
    ['refunds', false],
    ['vouchers', true],
  ])
  expect(uploaded).toBe(true)
  expect(must(await getArtifactContent(product!.id))).toBe(content)
})

test('after an iteration that was given up, nothing is live: its features are still to be built', async () => {
  const { t, generate } = await specified()
  await generate(['Sales'])
  must(await stage02.approve(t.id, stage02.peek(t.id)?.approves?.mark ?? ''))

  // The implementation was never approved, so the iteration has to be forced to its end and
  // releases nothing.
  must(await startIteration(t.id, { force: true }))
  must(await stage02.state(t.id))
  await generate(['Sales'])
  // Sales is offered as work still to be done, under its old id. Were it taken for live, the new
  // one would be called sales-2.
  expect(t.turns().at(-1)?.prompt).toContain('"featureId": "sales"')
  expect(t.turns().at(-1)?.prompt).not.toContain('already live')
  expect(stage02.peek(t.id)?.features.map(({ id }) => id)).toEqual(['sales'])
})

test('a live feature that an iteration has changed stays in its list when that is made anew after the release', async () => {
  const { t, generate } = await specified()
  await generate(['Sales'])
  must(await stage02.approve(t.id, stage02.peek(t.id)?.approves?.mark ?? ''))
  await t.approve('implementation')
  // The same id as the live feature, with a new description. It is approved directly in the
  // records, without the list of stage 2.
  const changed = { featureId: 'sales', name: 'Sales', description: 'Online', included: true }
  const run = must(await startRun(t.id, 2, { trigger: 'user' }))
  must(await patchRun(run.id, { status: 'needs_review' }))
  must(await approveStage(t.id, 2, { featureSelection: [{ ...changed, movedToBacklog: false }] }))
  must(await startIteration(t.id))
  must(await stage02.state(t.id))

  t.planTurn(/iteration 2 adds/, [
    {
      write: '.vask/specs/features.json',
      content: JSON.stringify([{ name: 'Sales', description: 'Online' }]),
    },
  ])
  must(await stage02.generate(t.id, { prioritization: 'MoSCoW', targetRelease: '', instructions: '' }))
  await vi.waitFor(() => expect(stage02.peek(t.id)?.working).toBe(null), { interval: 20 })
  must(await stage02.approve(t.id, stage02.peek(t.id)?.approves?.mark ?? ''))
  await t.approve('implementation')
  // A new run after the release. Sales is live by now, but it is also this iteration's own
  // feature, so it must stay in the list under its id.
  must(await startRun(t.id, 2, { trigger: 'user' }))
  expect(must(await stage02.state(t.id)).features.map(({ id }) => id)).toEqual(['sales'])
})
