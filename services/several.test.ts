import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, inject, onTestFinished, test } from 'vitest'
import { addAccount } from './accounts/links'
import { hashPassword } from './accounts/passwords'
import { emptyPostgres } from './for-tests/postgres'
import { type ServerProcess, serverProcess } from './for-tests/process'
import { copyKeys } from './for-tests/second'
import { bearer, PASSWORD, send } from './for-tests/server'
import { NEW_PROJECT } from './pipeline/for-tests'
import { openDatabase } from './storage/database'

/** Two servers on one database, each in a process of its own, between which every request changes. */
async function twoServers() {
  const folder = mkdtempSync(join(tmpdir(), 'services-'))
  const database = await emptyPostgres(inject('postgres') ?? '')
  const servers: ServerProcess[] = []
  onTestFinished(async () => {
    for (const server of servers) await server.kill()
    await database.drop()
    rmSync(folder, { recursive: true, force: true })
  })
  for (const name of ['one', 'two']) {
    mkdirSync(join(folder, name))
    if (name === 'two') copyKeys(join(folder, 'one'), join(folder, name))
    servers.push(await serverProcess(join(folder, name), database.url, { team: true }))
  }
  const db = await openDatabase(database.url)
  await addAccount(db, 'ines@example.com', await hashPassword(PASSWORD, 2), new Date())
  await db.destroy()
  let turn = 0
  return () => {
    const { addresses } = servers[turn++ % 2] as ServerProcess
    return { pipeline: addresses.PLOVIN_PIPELINE_API_URL, identity: addresses.PLOVIN_FIREBASE_IDENTITY_URL }
  }
}

test.runIf(inject('postgres'))('people notice nothing of a second server with the same keys', async () => {
  const next = await twoServers()
  const signIn = (password: string) =>
    send('POST', `${next().identity}/accounts:signInWithPassword?key=k`, {
      email: 'ines@example.com',
      password,
    })
  const { idToken } = await signIn(PASSWORD)
  const ask = (method: string, path: string, body?: unknown) =>
    send(method, next().pipeline + path, body, bearer(idToken))
  expect((await ask('POST', '/workspace', { name: 'Home' })).status).toBe(201)
  const { data: project } = await ask('POST', '/projects', NEW_PROJECT)
  const document = { stageNumber: 1, fileName: 'SPEC.md', contentType: 'text/markdown', content: '# Shop' }
  const { data: spec } = await ask('POST', `/projects/${project.id}/artifacts`, document)
  for (const _ of ['one', 'two']) {
    expect((await ask('GET', '/projects')).data).toMatchObject([{ name: 'Shop' }])
    expect((await ask('GET', `/artifacts/${spec.id}/content`)).data).toBe('# Shop')
  }

  const guesses = []
  for (let guess = 0; guess < 6; guess++) guesses.push((await signIn('a wrong guess')).error?.message)
  expect(guesses.slice(4)).toEqual(['INVALID_LOGIN_CREDENTIALS', 'TOO_MANY_ATTEMPTS_TRY_LATER'])

  // What all of them ask for is shared, and yet says to each who they are.
  const { data: team } = await ask('GET', '/team')
  expect(team).toMatchObject({ workspace: { name: 'Home' }, projects: [{ name: 'Shop' }] })
  expect(team.members).toMatchObject([{ email: 'ines@example.com', isYou: true }])
})
