/*
 * Checks that data in the shape an older version left is read correctly once the steps of the
 * migration have run over it. The first test opens one database twice, with five steps and then
 * with all of them, and so goes the whole way through `openDatabase`. The others store their data
 * through the API, put the affected tables back into an earlier state by hand, and call the `up`
 * of single steps in a transaction. That order matters: the API needs the present tables, so they
 * are turned back only once the data is there.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, inject, onTestFinished, test } from 'vitest'
import { testDelivery } from '../delivery/for-tests'
import { emptyPostgres } from '../for-tests/postgres'
import { testProject } from '../pipeline/for-tests'
import { STANDARD } from '../pipeline/template-store'
import { openDatabase } from './database'
import { MIGRATIONS } from './migrations'
import { toldInWords } from './migrations/018-told-in-words'
import { givenUpFeatures } from './migrations/019-given-up-features'
import { featureLists } from './migrations/024-feature-lists'
import { liveFeatures } from './migrations/026-live-features'
import { endsOfDeployments } from './migrations/028-ends-of-deployments'

test('what an older version has stored is brought along, and an older version leaves newer data alone', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'services-'))
  const server = inject('postgres')
  // Takes a PostgreSQL database when the test run provides a server, and otherwise a file in the
  // temporary folder. Such a file needs no dropping, since it goes with its folder.
  const place = server ? await emptyPostgres(server) : { url: join(folder, 'data.db'), drop: async () => {} }
  onTestFinished(async () => {
    await place.drop()
    rmSync(folder, { recursive: true, force: true })
  })

  // `migrate` ends after the fifth step here, so the rows below are written to tables as they were
  // at that time.
  const old = await openDatabase(place.url, MIGRATIONS.slice(0, 5))
  const at = '2030-01-07T09:00:00.000Z'
  await old
    .insertInto('workspaces')
    .values({ id: 'wks_1', name: 'Home', created_at: at, updated_at: at, updated_by: null })
    .execute()
  for (const id of ['one', 'two']) {
    const conversation = { id, workspace_id: 'wks_1', kind: 'direct', about: id, project_id: null } as const
    await old
      .insertInto('conversations')
      .values({ ...conversation, last_message: null, updated_at: at })
      .execute()
  }
  // The conversation of each message, in the order of writing. Messages are counted within their
  // conversation: the third one is the second of `one`, and the fifth the second of `two`, which
  // gives 1, 1, 2, 3, 2.
  const places = ['one', 'two', 'one', 'one', 'two']
  for (const [index, conversation_id] of places.entries()) {
    const about = { id: `msg_${index}`, client_id: `${index}`, author_id: 'mbr_1', author_name: 'Ines' }
    const message = { ...about, conversation_id, text: 'Hello', attachments: '[]', created_at: at }
    // The column that counts them comes later.
    await old
      .insertInto('messages')
      .values(message as typeof message & { number: number })
      .execute()
  }
  await old.destroy()

  // Without a list, all steps are taken, and those after the fifth run now. A SQLite file is first
  // copied beside itself, within the folder that is removed at the end.
  const now = await openDatabase(place.url)
  const messages = await now.selectFrom('messages').select('number').orderBy('serial').execute()
  await now.destroy()
  expect(messages.map(({ number }) => number)).toEqual([1, 1, 2, 3, 2])
  // The data has been through later steps than the fifth by now, so `migrate` throws before it
  // runs any, and `openDatabase` closes its connection itself.
  await expect(openDatabase(place.url, MIGRATIONS.slice(0, 5))).rejects.toThrow('a newer version')
})

test('what was told in words alone gets its own field', async () => {
  const { house, run, builder } = await testDelivery()
  const check = { toolId: 'lint', name: 'Lint', status: 'queued' }
  const path = `/checks/${(await builder('POST', `/runs/${await run(1)}/checks`, check)).data.id}`
  const finding = { severity: 'high', title: 'Unused' }
  const [found] = (await builder('POST', `${path}/findings`, { findings: [finding] })).data
  const closed = { resolution: 'dismissed', resolutionReason: 'Superseded by run #2.' }
  await builder('PATCH', `/findings/${found.id}`, closed)
  await builder('PATCH', path, { status: 'failed', summary: 'Canceled' })
  const columns = [
    ['checks', 'canceled'],
    ['findings', 'superseded'],
    ['assignments', 'waits_for'],
  ] as const
  // Dropping the columns also drops what the API has put into them. The values expected afterwards
  // must therefore come from the words: the reason of the finding and the summary of the check.
  await house.db.transaction().execute(async tx => {
    for (const [table, column] of columns) await tx.schema.alterTable(table).dropColumn(column).execute()
    await toldInWords.up(tx, {} as never)
  })
  expect((await builder('GET', `${path}/findings`)).data).toMatchObject([{ superseded: true }])
  // The duration is changed only to get the check back in the answer.
  expect((await builder('PATCH', path, { durationMs: 1 })).data).toMatchObject({ canceled: true })
})

test('what iterations without a release were to bring comes back to the backlog, once', async () => {
  const spec = { kind: 'loop', stages: STANDARD, loop: { reentryStageId: 'features', phases: [] } }
  const pipelineFile = { content: JSON.stringify({ apiVersion: 'plovin/v1', spec }) }
  const { house, builder, path, finish, review, approve } = await testProject({ pipelineFile })
  const choice = (featureId: string) => ({
    featureId,
    included: true,
    movedToBacklog: false,
    name: featureId,
    description: '',
  })
  const titles = async () =>
    (await builder('GET', `${path}/backlog`)).data.map(({ title }: { title: string }) => title)
  await finish(1)
  // The second list leaves out `gifts` but has `cart` again, and nothing is deployed in between.
  // So `gifts` alone was given up: `cart` was chosen anew, and `search` belongs to the iteration
  // that is still going on.
  for (const features of [
    ['cart', 'gifts'],
    ['cart', 'search'],
  ]) {
    await review(2)
    await approve(2, { featureSelection: features.map(choice) })
    // True in the first round only, so that the second list stays the current one.
    if (features.includes('gifts')) await builder('POST', `${path}/iterations`, { force: true })
  }
  // As an older version had left it.
  await house.db.deleteFrom('backlog').execute()
  // The second run meets the entry that the first has made and must not add another.
  for (const _ of ['once', 'again']) {
    await house.db.transaction().execute(tx => givenUpFeatures.up(tx, {} as never))
    expect(await titles()).toEqual(['gifts'])
  }
})

test('what was built and released under one list of features is known by its lists', async () => {
  const spec = { kind: 'loop', stages: STANDARD, loop: { reentryStageId: 'features', phases: [] } }
  const pipelineFile = { content: JSON.stringify({ apiVersion: 'plovin/v1', spec }) }
  const { house, builder, path, finish, review, approve, clock } = await testProject({ pipelineFile })
  const featureSelection = ['cart', 'late'].map(featureId => ({
    featureId,
    included: true,
    movedToBacklog: false,
    name: featureId.toUpperCase(),
    description: '',
  }))
  await finish(1)
  await review(2)
  await approve(2, { featureSelection })
  await finish(5, 3)
  // The phase refers to its feature by name, `CART`, while the selection has the id `cart`. The
  // rename further down shows whether the step has connected the two.
  const planned = { number: 1, name: 'One', features: ['CART'] }
  const [phase] = (await builder('POST', `${path}/phases`, { phases: [planned] })).data
  await builder('POST', `${path}/phases/${phase.id}/approve`)
  await finish(10, 6)
  const { data: release } = await builder('POST', `${path}/deployments`, {
    environment: 'test',
    imageTag: 'v1',
  })
  await builder('PATCH', `/deployments/${release.id}`, { result: 'succeeded' })
  await house.db.updateTable('deployments').set({ environment: 'production' }).execute()

  // Puts a minute between the release and the next choice, so that the new descriptions are
  // clearly later than what was released.
  clock.now = new Date(clock.now.getTime() + 60_000)
  await review(2)
  await approve(2, {
    featureSelection: featureSelection.map(choice => ({ ...choice, description: 'Later' })),
  })

  // As the version before had it: the second feature was chosen behind the build, and both were changed after the release.
  const features = featureSelection.map(({ featureId: id, name }) => ({
    id,
    name,
    description: 'Later',
    ...(id === 'late' && { missedBy: 'run_1' }),
  }))
  await house.db
    .updateTable('iterations')
    .set({ features: JSON.stringify(features) })
    .execute()
  // Both steps run in the order of their numbers, after all three columns are gone, as they would
  // in a real update.
  await house.db.transaction().execute(async tx => {
    await tx.schema.alterTable('iterations').dropColumn('feature_lists').execute()
    await tx.schema.alterTable('phases').dropColumn('effect').execute()
    await tx.schema.alterTable('deployments').dropColumn('live_features').execute()
    await featureLists.up(tx, {} as never)
    await liveFeatures.up(tx, {} as never)
  })
  const { live_features } = await house.db
    .selectFrom('deployments')
    .select('live_features')
    .where('id', '=', release.id)
    .executeTakeFirstOrThrow()
  // The inner list must have exactly one entry: `late` missed the build and so isn't live. The
  // description is still empty, because "Later" was written after the release.
  expect(Object.values(JSON.parse(live_features ?? ''))).toMatchObject([[{ id: 'cart', description: '' }]])

  await review(2)
  await approve(2, {
    featureSelection: featureSelection.map(choice => ({ ...choice, name: `New ${choice.name}` })),
  })
  expect((await builder('GET', `${path}/phases`)).data).toMatchObject([{ features: ['New CART'] }])
  await builder('POST', `${path}/iterations`)
  const { inputs } = (await builder('GET', `/runs/${await review(2)}`)).data
  // What has shipped keeps the name it was released under, `CART`. Its new name hasn't been
  // released, so it waits in the backlog beside `late`, which never was.
  expect(inputs).toMatchObject({
    shipped: [{ id: 'cart', name: 'CART', iteration: 1 }],
    backlog: [{ title: 'New LATE' }, { title: 'New CART' }],
  })
})

test('the newest version is live also behind one that a computer with a wrong clock has deployed', async () => {
  const { house, builder, path, clock } = await testDelivery()
  // No clock of a test may be ahead of this computer's.
  clock.now = new Date('2020-01-07T09:00:00.000Z')
  // `v2` is deployed a minute after `v1`, yet its stored end is four hours earlier, 07:00 against
  // 11:00.
  for (const [imageTag, finished_at] of [
    ['v1', '2020-01-07T11:00:00.000Z'],
    ['v2', '2020-01-07T07:00:00.000Z'],
  ] as const) {
    const { data } = await builder('POST', `${path}/deployments`, { environment: 'test', imageTag })
    await builder('PATCH', `/deployments/${data.id}`, { result: 'succeeded' })
    // As the version before had it.
    await house.db.updateTable('deployments').set({ finished_at }).where('id', '=', data.id).execute()
    clock.now = new Date(clock.now.getTime() + 60_000)
  }
  const live = async () => (await builder('GET', `${path}/environments/test`)).data.liveVersion
  // Going by the stored ends, the older version wins. This makes sure that the wrong state is
  // really there before the step puts it right.
  expect(await live()).toBe('v1')
  await house.db.transaction().execute(tx => endsOfDeployments.up(tx, {} as never))
  expect(await live()).toBe('v2')
})
