import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { testProject } from './for-tests'

const document = (content: string) => ({
  stageNumber: 1,
  fileName: 'SPEC.md',
  contentType: 'text/markdown',
  content,
})

test('an artifact grows by versions, and nobody overwrites what they have not seen', async () => {
  const { builder, path, run, approve, project } = await testProject()
  const producedByRunId = await run(1)
  const { data: made } = await builder('POST', `${path}/artifacts`, {
    ...document('# A\nb\n'),
    producedByRunId,
  })
  expect(made).toMatchObject({
    currentVersion: 1,
    approval: 'pending',
    producedByRunId,
    sizeBytes: 6,
    checksum: createHash('sha256').update('# A\nb\n').digest('hex'),
  })
  const read = await builder('GET', `/artifacts/${made.id}/content`)
  expect([read.data, read.headers.get('content-type')]).toEqual(['# A\nb\n', 'text/markdown'])
  const tag = read.headers.get('etag') ?? ''
  // As proxies pass it on that compress what they hand over.
  const compressed = { c: `W/${tag}`, d: tag.replace(/"$/, '-gzip"') }

  await builder('PATCH', `/runs/${producedByRunId}`, { status: 'needs_review' })
  const old = { artifactVersions: [{ artifactId: made.id, version: 1 }] }
  const saves = await Promise.all(
    Object.entries(compressed).map(([letter, seen]) =>
      builder(
        'POST',
        `/artifacts/${made.id}/versions`,
        { content: `# A\n${letter}\n` },
        { 'if-match': seen },
      ),
    ),
  )
  expect(saves.map(({ status }) => status).sort()).toEqual([201, 412])
  expect(await approve(1, old)).toMatchObject({ status: 409, error: { code: 'conflict' } })

  const commits = ['a'.repeat(40)]
  const now = { artifactVersions: [{ artifactId: made.id, version: 2 }], commits }
  expect(await approve(1, { ...now, commits: ['--all'] })).toMatchObject({ status: 400 })
  const approved = await approve(1, now)
  expect(approved.data).toMatchObject({
    status: 'done',
    gate: { satisfied: true, approvedBy: expect.stringMatching(/^mbr_/), commits },
  })
  const { approvedAt } = approved.data.gate
  expect((await builder('GET', `/artifacts/${made.id}`)).data).toMatchObject({
    approval: 'approved',
    approvedAt,
  })
  expect((await builder('GET', `/artifacts/${made.id}/versions`)).data).toMatchObject([
    { version: 2, note: null, producedByRunId: null, approval: 'approved' },
    { version: 1, note: 'Run #1', producedByRunId, approval: 'pending' },
  ])
  const { patch } = (await builder('GET', `/artifacts/${made.id}/diff?from=1&to=2`)).data
  expect(patch).toMatch(/^--- .*\n\+\+\+ .*\n@@ .* @@\n # A\n-b\n\+[cd]\n$/)
  expect((await builder('GET', `/artifacts/${made.id}/diff?from=1&to=3`)).status).toBe(404)

  const late = { content: 'late', replaces: 1 }
  expect(await builder('POST', `/artifacts/${made.id}/versions`, late)).toMatchObject({
    status: 409,
    error: { code: 'conflict', data: { currentVersion: 2 } },
  })

  // A change by hand brings the approved stage back to its reviewer.
  await builder('POST', `/artifacts/${made.id}/versions`, { content: 'e', note: 'Typo' })
  expect((await project()).stages[0]).toMatchObject({
    status: 'needs_review',
    gate: { approvedAt, satisfied: false },
  })

  await builder('POST', `${path}/artifacts`, document('anew'))
  const { data: all } = await builder('GET', `${path}/artifacts`)
  expect(all.map((one: { approval: string }) => one.approval).sort()).toEqual(['pending', 'superseded'])
})

test('files are uploaded apart from their record', async () => {
  const { app, builder, path } = await testProject()
  const bytes = Uint8Array.from([0, 255, 1, 254, 0])
  const file = { fileName: 'logo.png', contentType: 'image/png' }
  const { data: ticket } = await builder('POST', '/artifacts/uploads', { ...file, sizeBytes: bytes.length })
  const send = (body: BodyInit) =>
    app.request(ticket.uploadUrl, { method: 'PUT', headers: ticket.headers, body })
  expect((await send(bytes)).status).toBe(204)
  expect((await send(bytes)).status).toBe(404)

  const made = await builder('POST', `${path}/artifacts`, { ...file, stageNumber: 3, blobId: ticket.blobId })
  expect(made).toMatchObject({ status: 201, data: { sizeBytes: 5 } })
  const again = await builder('POST', `/artifacts/${made.data.id}/versions`, { blobId: ticket.blobId })
  expect(again).toMatchObject({ status: 400, error: { code: 'validation_failed' } })
  expect((await builder('GET', `/artifacts/${made.data.id}`)).data.currentVersion).toBe(1)
  expect((await builder('GET', `/artifacts/${made.data.id}/diff?from=1&to=1`)).data).toEqual({ patch: '' })
  const tooLarge = { ...file, sizeBytes: 65 * 1024 * 1024 }
  expect(await builder('POST', '/artifacts/uploads', tooLarge)).toMatchObject({ status: 413 })
})

test('JSON is read back as it was written, not as an answer of the service', async () => {
  const { builder, path } = await testProject()
  const content = '{"data":"secret"}'
  const made = await builder('POST', `${path}/artifacts`, {
    ...document(content),
    contentType: 'application/json',
  })
  const read = await builder('GET', `/artifacts/${made.data.id}/content`)
  expect([read.data, read.headers.get('content-type')]).toEqual([content, 'text/plain; charset=utf-8'])
})
