/*
 * Starts a server on its SQLite file, fills it, and starts it again on PostgreSQL with the same
 * folder. The data must be readable there under the same ids, the counters must go on, and a
 * further start must not bring anything twice. The server is killed before each change, so that
 * one process at a time works on the folder.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, inject, onTestFinished, test } from 'vitest'
import { emptyPostgres } from './for-tests/postgres'
import { firstPerson, type ServerProcess, serverProcess } from './for-tests/process'
import { NEW_PROJECT } from './pipeline/for-tests'
import { openDatabase } from './storage/database'

const postgres = inject('postgres')

test.runIf(postgres)('a server that goes over to PostgreSQL brings its data along', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bring-'))
  const database = await emptyPostgres(postgres ?? '')
  const servers: ServerProcess[] = []
  onTestFinished(async () => {
    // The processes end first: they still use the database and the folder that are removed next.
    await Promise.all(servers.map(one => one.kill()))
    await database.drop()
    rmSync(folder, { recursive: true, force: true })
  })
  const serve = async (place?: string, team = true) => {
    const server = await serverProcess(folder, place, { team })
    servers.push(server)
    return server
  }
  // The first account of an embedded server needs no letter.
  const before = await serve(undefined, false)
  const headers = await firstPerson(before.addresses)
  const ask = async (server: ServerProcess, method: string, path: string, body?: unknown) => {
    const response = await fetch(server.addresses.PLOVIN_PIPELINE_API_URL + path, {
      method,
      headers,
      ...(body !== undefined && { body: JSON.stringify(body) }),
    })
    expect(response.ok, `${method} ${path}`).toBe(true)
    return (await response.json()).data
  }
  const project = await ask(before, 'POST', '/projects', NEW_PROJECT)
  const run = await ask(before, 'POST', `/projects/${project.id}/stages/1/runs`, { trigger: 'user' })
  const chunks = Array.from({ length: 1200 }, (_, at) => ({ stream: 'stdout', text: `${at}`, ts: 'now' }))
  await ask(before, 'POST', `/runs/${run.id}/logs`, { chunks })
  const talk = await ask(before, 'POST', '/team/conversations', { projectId: project.id })
  const say = (server: ServerProcess, clientId: string) =>
    ask(server, 'POST', `/team/conversations/${talk.id}/messages`, { text: clientId, clientId })
  await say(before, 'one')
  await before.kill()

  // Opening the database creates its tables. The foreign fingerprint stands for an earlier try
  // with another folder; as there is no account yet, the data is still brought and this row
  // cleared away.
  const tried = await openDatabase(database.url)
  await tried.insertInto('installation_keys').values({ file: 'keys.json', fingerprint: 'another' }).execute()
  await tried.destroy()
  const after = await serve(database.url)
  expect((await ask(after, 'GET', `/runs/${run.id}`)).id).toBe(run.id)
  const lines = await ask(after, 'GET', `/runs/${run.id}/logs?limit=1000&cursor=1000`)
  expect(lines.map((line: { text: string }) => line.text)).toEqual(chunks.slice(1000).map(({ text }) => text))
  // What the database counts goes on.
  await say(after, 'two')
  expect(existsSync(join(folder, 'data.db'))).toBe(false)

  await after.kill()
  const again = await serve(database.url)
  expect(await ask(again, 'GET', '/projects')).toHaveLength(1)
})
