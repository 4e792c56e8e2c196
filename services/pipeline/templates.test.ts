/*
 * Sends requests about templates and pipeline files to a test project and checks the answers. Each
 * test makes a project of its own and cuts its templates from `STANDARD`. Within a test the steps
 * build on each other: saving a template raises its version, and later requests name the version
 * they have seen, so a step that is added or moved shifts the numbers after it.
 */
import { expect, test } from 'vitest'
import { testProject } from './for-tests'
import { STANDARD } from './template-store'

/**
 * Gives the error's code for a refused request and the HTTP status for any other, so one
 * comparison covers both.
 */
const codeOf = ({ status, error }: { status: number; error?: { code: string } }) => error?.code ?? status

test('templates are drafted, published and followed, and one of them is the default', async () => {
  const { builder, here, member, path, run, finish, project } = await testProject()
  const { data: standard, meta } = await builder('GET', '/templates')
  expect(standard).toMatchObject([
    {
      name: 'Standard MVP',
      builtInKey: 'standard',
      status: 'published',
      isDefault: true,
      version: 1,
      usage: { projectCount: 1, projects: [{ name: 'Shop' }] },
    },
  ])
  expect(meta?.page?.hasMore).toBe(false)

  // Six of the ten standard stages, so that moving the project to this template shortens its
  // pipeline.
  const lean = { name: 'Lean', stages: STANDARD.slice(0, 6) }
  const draft = (await builder('POST', '/templates', lean)).data
  expect(draft).toMatchObject({ status: 'draft', version: 1 })
  // Sends the whole template, with `input` laid over `lean`. The header names the version that the
  // sender has seen.
  const save = (input: object, version: number) =>
    builder(
      'PUT',
      `/templates/${draft.id}`,
      { ...lean, ...input },
      { 'if-match': `"${draft.id}:${version}"` },
    )
  // A draft can neither become the default nor be chosen for a project.
  expect(codeOf(await save({ isDefault: true }, 1))).toBe('validation_failed')
  expect(codeOf(await builder('GET', `${path}/template-switch?templateId=${draft.id}`))).toBe(
    'validation_failed',
  )
  const publish = (version: number) =>
    builder('POST', `/templates/${draft.id}/publish`, undefined, { 'if-match': `"${draft.id}:${version}"` })
  // The draft is at version 1, so a request that has seen version 2 is refused. Publishing leaves
  // the version as it is: the saves below still name 1.
  expect(codeOf(await publish(2))).toBe('precondition_failed')
  expect((await publish(1)).data.status).toBe('published')
  // Both saves have seen version 1. One gets through and makes version 2, the other is refused.
  // Which one wins is open, hence the sorting.
  const saves = await Promise.all([save({ isDefault: true }, 1), save({ isDefault: true }, 1)])
  expect(saves.map(codeOf).sort()).toEqual([200, 'precondition_failed'])
  const defaults = (await builder('GET', '/templates')).data.map(
    (one: { isDefault: boolean }) => one.isDefault,
  )
  expect(defaults).toEqual([false, true])
  const reviewer = await member(here, 'reviewer')
  expect(codeOf(await reviewer('POST', '/templates', lean))).toBe('forbidden')

  // The shop moves to it, once nothing is in the way.
  await finish(2)
  // This run keeps stage 3 busy, which blocks the move until the run is set to wait for review.
  const running = await run(3)
  const { data: blocked } = await builder('GET', `${path}/template-sync`)
  // The project still follows the standard template, which hasn't changed, so there is nothing to
  // sync.
  expect(blocked).toMatchObject({ upToDate: true, changes: [] })
  // Changes the mode of stage 3, the very stage that has a run, so the move affects work that has
  // begun.
  const musical = STANDARD.map(stage =>
    stage.kind === 'visual_identity' ? { ...stage, mode: 'brand_kit' } : stage,
  )
  await save({ stages: musical.slice(0, 6) }, 2)
  const preview = async () => (await builder('GET', `${path}/template-switch?templateId=${draft.id}`)).data
  // Version 3 comes from two saves after the draft: the one that made it the default and the one
  // with the new mode.
  expect(await preview()).toMatchObject({
    templateName: 'Lean',
    toVersion: 3,
    fromVersion: 1,
    stageCount: { from: 10, to: 6 },
    blocked: [{ stageNumber: 3, reason: expect.stringContaining('under way') }],
  })
  const move = (templateVersion: number) =>
    builder('POST', `${path}/template-switch`, { templateId: draft.id, templateVersion })
  // An outdated version is refused before the blocked stage is even mentioned. With the current
  // version the block is the reason.
  expect(codeOf(await move(2))).toBe('template_changed')
  expect(codeOf(await move(3))).toBe('template_sync_blocked')
  // A run that waits for review doesn't block the move any more, but its stage has to start again.
  await builder('PATCH', `/runs/${running}`, { status: 'needs_review' })
  expect(await preview()).toMatchObject({ restarts: [3], blocked: [] })
  expect((await move(3)).data).toMatchObject({ templateName: 'Lean', templateVersion: 3 })
  const { stages } = await project()
  expect(stages).toHaveLength(6)
  // Stage 2 was done and stays so. Stage 3 starts afresh in its new mode, without its run, which
  // is canceled.
  expect(stages[1].status).toBe('done')
  expect(stages[2]).toMatchObject({ status: 'not_started', mode: 'brand_kit', currentRunId: null })
  expect((await builder('GET', `/runs/${running}`)).data.status).toBe('canceled')

  // From then on it follows the newer versions of its template.
  await save({ stages: STANDARD.slice(0, 7) }, 3)
  // The save before this made version 4, with a seventh stage and the standard modes. Stage 3
  // changes once more, but since it hasn't started, nothing restarts.
  const { data: update } = await builder('GET', `${path}/template-sync`)
  expect(update).toMatchObject({ fromVersion: 3, toVersion: 4, upToDate: false, restarts: [] })
  const sync = (templateVersion: number) => builder('POST', `${path}/template-sync`, { templateVersion })
  expect(codeOf(await sync(3))).toBe('template_changed')
  expect((await sync(4)).data).toMatchObject({ templateVersion: 4, currentStage: 3 })
  expect((await builder('GET', `${path}/template-sync`)).data).toMatchObject({ upToDate: true, changes: [] })
})

test('project and pipeline file follow each other, and both changing is a conflict', async () => {
  const { builder, path, project } = await testProject()
  // A `content` of null stands for a repository that has no pipeline file.
  const check = async (content: string | null) =>
    (await builder('POST', `${path}/pipeline-file/check`, { content, commit: 'c1' })).data
  const missing = await check(null)
  expect(missing).toMatchObject({ status: 'missing', path: '.vask/pipeline.yaml', file: null, synced: null })
  const { content, digest } = missing.export
  // Tells the project that its export now stands in the repository. Later checks compare both
  // sides with this common state.
  const { data: written } = await builder('POST', `${path}/pipeline-file/written`, { digest, commit: 'c1' })
  expect(written.pipelineFile).toMatchObject({ source: 'template', digest, commit: 'c1' })
  // A YAML comment changes the text but not the digest, so the file still counts as the same.
  expect(await check(`# Ours\n${content}`)).toMatchObject({ status: 'in_sync', file: { digest } })

  const changed = await check(content.replace('SPEC.md', 'NEED.md'))
  expect(changed).toMatchObject({
    status: 'file_changed',
    plan: {
      changes: [{ stageNumber: 1, effect: 'applies', details: [{ field: 'artifactName', to: 'NEED.md' }] }],
    },
  })
  const apply = (text: string, seen: string) =>
    builder('POST', `${path}/pipeline-file`, { content: text, digest: seen, commit: 'c2' })
  // The digest belongs to the changed file, but the text is the old one. What is applied has to be
  // what was seen in the check.
  expect(codeOf(await apply(content, changed.file.digest))).toBe('pipeline_file_changed')
  const applied = await apply(content.replace('SPEC.md', 'NEED.md'), changed.file.digest)
  // A project that has taken its pipeline from the repository no longer belongs to a template.
  expect(applied.data).toMatchObject({
    templateId: null,
    pipelineFile: { source: 'repository', commit: 'c2' },
  })
  expect((await project()).stages[0].artifactName).toBe('NEED.md')

  // The project moves on, to the template again; then the file does too.
  const [standard] = (await builder('GET', '/templates')).data
  const back = { templateId: standard.id, templateVersion: standard.version }
  expect((await builder('POST', `${path}/template-switch`, back)).data.pipelineFile.source).toBe('template')
  // Last agreed on was NEED.md, and the template has brought SPEC.md back. A file with NEED.md is
  // unchanged, so only the project has moved. With WHY.md both have.
  expect((await check(content.replace('SPEC.md', 'NEED.md'))).status).toBe('project_changed')
  expect((await check(content.replace('SPEC.md', 'WHY.md'))).status).toBe('conflict')
  expect(await check('apiVersion: plovin/v9')).toMatchObject({
    status: 'invalid',
    file: { digest: null, issues: [{ field: 'apiVersion', line: 1 }] },
  })
})

test('there is one default, also when two people choose another one at the same moment', async () => {
  const { builder } = await testProject()
  const lean = { name: 'Lean', stages: STANDARD.slice(0, 2) }
  const ids = await Promise.all(
    Array.from({ length: 6 }, async () => {
      const { data } = await builder('POST', '/templates', lean)
      await builder('POST', `/templates/${data.id}/publish`)
      return data.id
    }),
  )
  // A race may go well by chance, so it is run five times.
  for (let round = 0; round < 5; round++) {
    // No `if-match` is sent, so none of the six requests is refused for its version. Which
    // template ends up as the default is left open.
    const chosen = await Promise.all(
      ids.map(id => builder('PUT', `/templates/${id}`, { ...lean, isDefault: true })),
    )
    expect(chosen.map(codeOf)).toEqual(ids.map(() => 200))
    const { data } = await builder('GET', '/templates')
    expect(data.filter((template: { isDefault: boolean }) => template.isDefault)).toHaveLength(1)
  }
})

test('who edits a template that has stopped being the default doesn’t make it the default again', async () => {
  const { builder } = await testProject()
  const [standard] = (await builder('GET', '/templates')).data
  const lean = { name: 'Lean', stages: STANDARD.slice(0, 2) }
  const { id } = (await builder('POST', '/templates', lean)).data
  await builder('POST', `/templates/${id}/publish`)
  await builder('PUT', `/templates/${id}`, { ...lean, isDefault: true })
  const save = async (more: object) => {
    // Each save raises the version by one, so the count goes on here without loading the template
    // again.
    const seen = { 'if-match': `"${standard.id}:${standard.version++}"` }
    // `isDefault` is true as in the template when it was loaded, before the other one became the
    // default. Only `changesDefault` tells whether that is meant as a choice.
    const input = { name: 'Ours', stages: standard.stages, isDefault: true, ...more }
    return (await builder('PUT', `/templates/${standard.id}`, input, seen)).data
  }
  expect(await save({ changesDefault: false })).toMatchObject({ name: 'Ours', isDefault: false })
  expect(await save({ changesDefault: true })).toMatchObject({ isDefault: true })
})

test('what a template can’t have is told in words', async () => {
  const { builder } = await testProject()
  const [premise] = STANDARD
  const refused = async (input: object) =>
    (await builder('POST', '/templates', { name: 'Lean', ...input })).error?.data?.issues
  // Both faults come in one answer, each with the path to its field.
  expect(await refused({ name: 'N'.repeat(201), stages: [{ ...premise, tools: ['gone'] }] })).toEqual([
    { field: 'name', issue: 'Keep it under 200 characters.' },
    { field: 'stages.0.tools.0', issue: 'There is no tool “gone”.' },
  ])
  expect(await refused({ stages: [{ ...premise, kind: 'review' }] })).toMatchObject([
    {
      field: 'stages.0.kind',
      issue: expect.stringMatching(/^There is no kind of stage “review”\. There are premise, /),
    },
  ])
  // The 51 copies also share one id, yet only their number is reported: contradictions between
  // stages are looked for once the fields are valid.
  expect(await refused({ stages: Array(51).fill(premise) })).toMatchObject([
    { field: 'stages', issue: 'A template has at most 50 stages.' },
  ])
})

test('a template travels as a file', async () => {
  const { builder } = await testProject()
  const [standard] = (await builder('GET', '/templates')).data
  const file = await builder('GET', `/templates/${standard.id}/export`)
  // A dry run answers with what was read from the file and stores nothing, so the list still has
  // one template afterwards.
  const read = await builder('POST', '/templates/import', { content: file.data, dryRun: true })
  expect(read).toMatchObject({
    data: { name: 'Standard MVP', stages: standard.stages },
    meta: { warnings: [] },
  })
  expect((await builder('GET', '/templates')).data).toHaveLength(1)
})
