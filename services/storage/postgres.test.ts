/*
 * Cuts the way to a real PostgreSQL in two manners, and expects queries to work again afterwards.
 * One test runs a whole server process while an operator ends its connections and closes its
 * database to new ones. The other uses the pool alone, behind a relay that can swallow bytes while
 * its sockets stay open.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import pg from 'pg'
import { expect, inject, onTestFinished, test } from 'vitest'
import { emptyPostgres } from '../for-tests/postgres'
import { firstPerson, serverProcess } from '../for-tests/process'
import { NEW_PROJECT } from '../pipeline/for-tests'
import { openPostgres } from './postgres'

const postgres = inject('postgres')

test.runIf(postgres)('a server outlives every connection that its database ends', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'postgres-'))
  const database = await emptyPostgres(postgres ?? '')
  const server = await serverProcess(folder, database.url, { errors: 'ignore' })
  // Connects by the original address, not to the new database, so that ending all connections
  // there spares this one.
  const operator = new pg.Client({ connectionString: postgres ?? '' })
  await operator.connect()
  onTestFinished(async () => {
    await server.kill()
    await operator.end()
    await database.drop()
    rmSync(folder, { recursive: true, force: true })
  })
  const headers = await firstPerson(server.addresses)
  const address = `${server.addresses.PLOVIN_PIPELINE_API_URL}/projects`
  // A request that fails without an answer gives undefined, so polling goes on instead of
  // throwing.
  const statusOf = async (init: RequestInit, at = address) =>
    (await fetch(at, { headers, ...init }).catch(() => null))?.status
  const name = new URL(database.url).pathname.slice(1)
  /** What a restart does: to idle connections, and to those in the middle of a change. */
  const endConnections = () =>
    operator.query('select pg_terminate_backend(pid) from pg_stat_activity where datname = $1', [name])

  await endConnections()
  await expect.poll(() => statusOf({})).toBe(200)
  for (let times = 0; times < 5; times++) {
    const changes = Array.from({ length: 10 }, () =>
      statusOf({ method: 'POST', body: JSON.stringify(NEW_PROJECT) }),
    )
    // The first answer shows that the changes have begun. The others are then likely to be cut off
    // halfway.
    await Promise.race(changes)
    await endConnections()
    // Read it the other way round: each status that came back has to be 201 or 500. An undefined
    // among them, from a server that no longer answers, fails the test.
    expect([201, 500]).toEqual(expect.arrayContaining(await Promise.all(changes)))
  }
  await expect.poll(() => statusOf({})).toBe(200)

  // While the database is away, the server says so to whoever sends people to it.
  const health = () => statusOf({}, `${server.addresses.PLOVIN_PIPELINE_API_URL}/health`)
  expect(await health()).toBe(200)
  await operator.query(`alter database ${name} allow_connections false`)
  // The setting only keeps new connections out. Those that are already open have to be ended as
  // well.
  await endConnections()
  await expect.poll(health).toBe(503)
  await operator.query(`alter database ${name} allow_connections true`)
  await expect.poll(health).toBe(200)
})

test.runIf(postgres)('a database that falls silent is given up, and found again', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'postgres-'))
  const server = new URL(postgres ?? '')
  const socket = '.s.PGSQL.5432'
  const database = join(server.searchParams.get('host') ?? '', socket)
  // While this is true, both directions drop what they get. Neither end sees a close or an error,
  // so only the pool's own timeout can notice.
  let isDeaf = false
  // The way to it, on which nothing tells that the other end is gone.
  const line = createServer(here => {
    const there = connect(database)
    here.on('data', bytes => isDeaf || there.write(bytes)).on('close', () => there.destroy())
    there.on('data', bytes => isDeaf || here.write(bytes)).on('close', () => here.destroy())
    for (const end of [here, there]) end.on('error', () => {})
  }).listen(join(folder, socket))
  await once(line, 'listening')
  server.searchParams.set('host', folder)
  const patience = { ms: 0 }
  const pool = await openPostgres(server.href, patience)
  onTestFinished(async () => {
    await pool.end()
    line.close()
    rmSync(folder, { recursive: true, force: true })
  })

  const ask = async () => (await pool.query('select 1 as one')).rows
  expect(await ask()).toEqual([{ one: 1 }])
  isDeaf = true
  // The pool reads this number whenever a connection is taken, so it has to be set before the next
  // query.
  patience.ms = 100
  await expect(ask()).rejects.toThrow('terminated')
  isDeaf = false
  patience.ms = 0
  // The silent connection was destroyed, so this query goes through a new one.
  expect(await ask()).toEqual([{ one: 1 }])
})
