/*
 * Connects two wires through one database, sends long messages all at once, then ends the
 * listening connections and waits until a message arrives again.
 */
import { sql } from 'kysely'
import { expect, inject, onTestFinished, test } from 'vitest'
import { emptyPostgres } from '../for-tests/postgres'
import { openDatabase } from './database'
import { openWire } from './wire'

test.runIf(inject('postgres'))('servers hear each other, also after the database was away', async () => {
  const { url, drop } = await emptyPostgres(inject('postgres') ?? '')
  const db = await openDatabase(url)
  onTestFinished(async () => {
    await db.destroy()
    await drop()
  })
  const heard: string[] = []
  const one = await openWire<string>(db, url, message => heard.push(message))
  const other = await openWire<string>(db, url, () => {})

  // Each dash becomes six ASCII characters, so the first text takes 60,022 bytes and 8 pieces, and
  // the last one 31. The other characters test the escaping.
  const texts = [1, 2, 3, 4].map(at => `${at} ü\\"\n\0${'–'.repeat(at * 10_000)}`)
  await Promise.all(texts.map(text => other.send(one.name, text)))
  await expect.poll(() => heard.toSorted().join() === texts.join()).toBe(true)

  const listening = sql`datname = current_database() and query like 'listen %'`
  const ending = sql`select pg_terminate_backend(pid) from pg_stat_activity where ${listening}`.execute(db)
  expect((await ending).rows).toHaveLength(2)
  // What is sent while nobody listens is lost, so each try sends anew. A message may also arrive
  // only in time for the next try.
  const hearsAgain = async () => {
    await other.send(one.name, 'again')
    return heard.at(-1) === 'again'
  }
  await expect.poll(hearsAgain).toBe(true)
  await Promise.all([one.close(), other.close()])
})
