import { expect, test } from 'vitest'
import type { SecretRecord } from '../../main/session/account-records'
import { testHouse } from '../for-tests'
import { testProject } from '../pipeline/for-tests'

const envelope = (ciphertext: string) => ({
  v: 1,
  alg: 'AES-256-GCM',
  kdf: 'HKDF-SHA256',
  keyId: 'k1',
  salt: 's',
  iv: 'i',
  tag: 't',
  ciphertext,
  wrapIv: 'wi',
  wrapTag: 'wt',
  wrappedKey: 'wk',
})

test('an admin keeps secrets, whoever runs stages reads them, reviewers see their names, and nobody else any', async () => {
  const { workspace, member, clock } = await testHouse()
  const home = await workspace('Home')
  const admin = await member(home, 'admin', 'Ines')
  const reviewer = await member(home, 'reviewer')
  const stranger = await member(await workspace('Elsewhere'), 'admin')

  const secret = {
    name: 'NPM_TOKEN',
    scope: 'workspace',
    projectId: null,
    stages: [6, 7],
    envelope: envelope('a'),
  }
  const made = await admin('POST', '/secrets', secret)
  expect(made).toMatchObject({
    status: 201,
    data: { name: 'NPM_TOKEN', stages: [6, 7], updatedBy: { name: 'Ines' } },
  })
  const id = made.data.id

  expect(await admin('POST', '/secrets', secret)).toMatchObject({ status: 409, error: { code: 'conflict' } })
  expect(await reviewer('POST', '/secrets', secret)).toMatchObject({
    status: 403,
    error: { code: 'forbidden' },
  })
  const builder = await member(home, 'product_builder')
  expect((await builder('GET', '/secrets')).data).toEqual([made.data])
  expect((await reviewer('GET', '/secrets')).data).toEqual([{ ...made.data, envelope: envelope('') }])
  expect((await stranger('GET', '/secrets')).data).toEqual([])
  expect(await stranger('PUT', `/secrets/${id}/value`, { envelope: envelope('b') })).toMatchObject({
    status: 404,
  })

  clock.now = new Date('2030-01-08T09:00:00.000Z')
  const changed = await admin('PUT', `/secrets/${id}/value`, { envelope: envelope('b') })
  expect(changed.data).toMatchObject({
    envelope: { ciphertext: 'b' },
    stages: [6, 7],
    rotatedAt: clock.now.toISOString(),
  })

  const rewrap = {
    items: [
      { id, envelope: envelope('c') },
      { id: 'sec_unknown', envelope: envelope('c') },
    ],
  }
  expect(await admin('POST', '/secrets/rewrap', rewrap)).toMatchObject({ status: 404 })
  expect((await admin('GET', '/secrets')).data[0].envelope.ciphertext).toBe('b')

  expect((await admin('DELETE', `/secrets/${id}`)).status).toBe(204)
  expect((await admin('GET', '/secrets')).data).toEqual([])
})

test('a project’s secret is for that project, beside those of the whole workspace', async () => {
  const { here, member, id, workspace } = await testProject()
  const admin = await member(here, 'admin')
  const secret = (name: string, projectId?: string) =>
    admin('POST', '/secrets', {
      name,
      scope: projectId ? 'project' : 'workspace',
      projectId,
      envelope: envelope('a'),
    })
  expect((await secret('SHARED')).data).toMatchObject({ projectId: null, projectName: null })
  expect((await secret('SHARED', id)).data).toMatchObject({ projectId: id, projectName: 'Shop' })
  const names = async (projectId: string) =>
    (await admin('GET', `/secrets?projectId=${projectId}`)).data.map((one: SecretRecord) => one.projectName)
  expect(await names(id)).toEqual([null, 'Shop'])
  expect(await names('prj_other')).toEqual([null])

  const stranger = await member(await workspace('Elsewhere'), 'admin')
  const theirs = { name: 'X', scope: 'project', projectId: id, envelope: envelope('a') }
  expect((await stranger('POST', '/secrets', theirs)).status).toBe(404)
})

test('a request without a good token, workspace, route or body is refused with its own code', async () => {
  const { app, workspace, member } = await testHouse()
  const admin = await member(await workspace('Home'), 'admin')
  const bare = await app.request('/secrets', { headers: { authorization: 'Bearer a.b.c' } })
  expect(bare.status).toBe(401)
  expect(await admin('GET', '/secrets', undefined, { 'x-workspace-id': 'wks_other' })).toMatchObject({
    status: 403,
    error: { code: 'workspace_access_denied', data: { reason: 'not_a_member' } },
  })
  expect((await admin('GET', '/nowhere')).error).toEqual({
    code: 'not_found',
    message: 'Route GET /nowhere not found',
    data: { missing: 'route' },
  })
  expect(await admin('POST', '/secrets', { name: '' })).toMatchObject({
    status: 400,
    error: { code: 'validation_failed' },
  })
})

test('the same idempotency key is answered once', async () => {
  const { workspace, member } = await testHouse()
  const admin = await member(await workspace('Home'), 'admin')
  const secret = { name: 'TOKEN', scope: 'workspace', envelope: envelope('a') }
  const answers = await Promise.all(
    [1, 2, 3].map(() => admin('POST', '/secrets', secret, { 'idempotency-key': 'one' })),
  )
  expect(new Set(answers.map(answer => answer.data.id)).size).toBe(1)
  expect((await admin('GET', '/secrets')).data).toHaveLength(1)
  expect((await admin('POST', '/secrets', secret, { 'idempotency-key': 'two' })).status).toBe(409)
})
